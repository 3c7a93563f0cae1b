// Clocks and counters: what runs on by itself beside a button doesn't make that another one.
page => {
  /** Many languages have digits of their own. */
  const NUMBER = /\p{Nd}+(?:[.,:'’٫٬]\p{Nd}+)*/gu;
  /** What comes one after the other may do so by itself, too: its number is its name. */
  const KINDS = [
    /order|invoice|ticket|request|case|claim|booking|application|number/,
    /bestellung|auftrag|rechnung|anfrage|antrag|vorgang|buchung|nummer/,
    /[单票号]|请求|申请|案件/,
  ]
    .map(({ source }) => source)
    .join('|');
  const NAMED = new RegExp(`(?:#|№|${KINDS}|\\b(?:no|nr|id))[^\\p{L}\\p{Nd}]{0,4}$`, 'iu');
  /** In any language, a number that ends a text belongs to the word in front, as in Order 227 or A-12. */
  const CLOSING = /\p{L}[ -]?$/u;
  const AMOUNT =
    /\b(?:in|only|still|left|time|score|points|clicks|noch|nur|zeit|punkte) $|(?:[剩余]|得分|分数|[时時][间間]) ?$/iu;

  const withoutNumbers = text => text.replace(NUMBER, '0');
  /** Whether a number, with what stands around it, tells one thing from the next. */
  const isName = (number, front, rest) => {
    if (number.includes(':')) return false;
    const isClosing = rest === '' && /^\p{Nd}+$/u.test(number) && CLOSING.test(front) && !AMOUNT.test(front);
    return isClosing || NAMED.test(front) || /[a-z][-_]?$/i.test(front) || /^ ?号/.test(rest);
  };
  /** Pages write the number of a thing by itself, such as in bold. */
  const joinNames = texts => {
    const joined = [];
    for (const text of texts) {
      const isNumber = /^\p{Nd}+$/u.test(text) && NAMED.test(joined.at(-1) ?? '');
      joined.push(isNumber ? `${joined.pop()} ${text}` : text);
    }
    return joined;
  };
  /** Whether two texts are the same but for numbers that are no names. */
  const isCounted = (then, now) => {
    const others = [...now.matchAll(NUMBER)];
    return (
      withoutNumbers(then) === withoutNumbers(now) &&
      [...then.matchAll(NUMBER)].every(({ 0: number, index }, place) => {
        const rest = then.slice(index + number.length);
        return number === others[place][0] || !isName(number, then.slice(0, index), rest);
      })
    );
  };
  /** What is said now in the place of each text, if only numbers have changed there. */
  const findCounted = (then, now) => {
    const come = now.filter(text => !then.includes(text));
    const found = then.map(text => {
      if (now.includes(text)) return text;
      const at = come.findIndex(other => isCounted(text, other));
      return at < 0 ? null : come.splice(at, 1)[0];
    });
    return found.includes(null) ? null : found;
  };
  const isOnlyCounted = (then, now) => findCounted(then, now) !== null;

  /** Whether what was said has only counted on; `known` keeps what was seen of that. */
  const hasCountedOn = (known, then, now) => {
    const texts = findCounted(then, now);
    return Boolean(texts) && page.hasRunOn(known, then, texts);
  };

  return { joinNames, isOnlyCounted, hasCountedOn };
};
