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
  /** Who shows requests one after the other leaves people the time to read them. */
  const FEWEST_STEPS = 2;
  const SOON_MS = 3000;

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
  /** Whether all is still there that was said, but for numbers. */
  const isOnlyCounted = (then, now) => {
    const come = now.filter(text => !then.includes(text));
    return then.every(text => {
      if (now.includes(text)) return true;
      const at = come.findIndex(other => isCounted(text, other));
      if (at >= 0) come.splice(at, 1);
      return at >= 0;
    });
  };

  /**
   * Whether what was said has only counted on: that shows when it goes on doing so. Until then, the script looks again.
   * `known` keeps what was seen of it.
   */
  const hasCountedOn = (known, then, now) => {
    if (!isOnlyCounted(then, now)) return false;
    const said = String(now);
    if (!(Date.now() - known.count?.since < SOON_MS)) known.count = { since: Date.now(), said, steps: 0 };
    if (said !== known.count.said) Object.assign(known.count, { said, steps: known.count.steps + 1 });
    known.isCounting ||= known.count.steps >= FEWEST_STEPS;
    page.isUnsure = !known.isCounting;
    return known.isCounting;
  };

  return { joinNames, isOnlyCounted, hasCountedOn };
};
