// Clocks and counters: what runs on by itself beside a button doesn't make that another one.
page => {
  const NUMBER = /\d+(?:[.,:'’]\d+)*/g;
  /** What comes one after the other may do so by itself, too: its number is its name. */
  const KINDS = [
    /order|invoice|ticket|request|case|claim|booking|application|number/,
    /bestellung|auftrag|rechnung|anfrage|antrag|vorgang|buchung|nummer/,
    /[单票号]|请求|申请|案件/,
  ]
    .map(({ source }) => source)
    .join('|');
  const NAMED = new RegExp(`(?:#|№|${KINDS}|\\b(?:no|nr|id))[^\\p{L}\\d]{0,4}$`, 'iu');
  /** In any language, a number that ends a text belongs to the word in front, as in Order 227 or A-12. */
  const CLOSING = /\p{L}[ -]?$/u;
  const AMOUNT = /\b(?:in|only|still|noch|nur) $|[剩余] ?$/iu;
  /** Who shows requests one after the other leaves people the time to read them. */
  const FEWEST_STEPS = 2;
  const SOON_MS = 3000;

  const withoutNumbers = text => text.replace(NUMBER, '0');
  /** Whether a number, with what stands around it, tells one thing from the next. */
  const isName = (number, front, rest) => {
    if (number.includes(':')) return false;
    const isClosing = rest === '' && /^\d+$/.test(number) && CLOSING.test(front) && !AMOUNT.test(front);
    return isClosing || NAMED.test(front) || /[a-z][-_]?$/i.test(front) || /^ ?号/.test(rest);
  };
  /** Pages write the number of a thing by itself, such as in bold. */
  const joinNames = texts => {
    const joined = [];
    for (const text of texts) {
      const isNumber = /^\d+$/.test(text) && NAMED.test(joined.at(-1) ?? '');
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

  /** Whether a card has only counted on: that shows when it goes on doing so. Until then, the script looks again. */
  const hasCountedOn = (card, texts) => {
    if (!isOnlyCounted(card.texts, texts)) return false;
    const said = String(texts);
    if (!(Date.now() - card.count?.since < SOON_MS)) card.count = { since: Date.now(), said, steps: 0 };
    if (said !== card.count.said) Object.assign(card.count, { said, steps: card.count.steps + 1 });
    card.isCounting ||= card.count.steps >= FEWEST_STEPS;
    page.isUnsure = !card.isCounting;
    return card.isCounting;
  };

  return { joinNames, hasCountedOn };
};
