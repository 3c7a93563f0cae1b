// Whether something still says the same, as far as that tells it from others.
page => {
  /** Where a name ends in a sentence, and a price, a number of things or an age begins. */
  const BREAK =
    /\s*[,;|·•]\s+|[，；、]|\s[-–—]\s|\s(?=\p{Sc}?\d+[.,]\d\d?\b|\(\d+\))|\s*(?=\d+ ?(?:[a-z]+ ago\b|\p{L}+前))/iu;
  const CURRENCY = '(?:eur|usd|gbp|chf|cny|rmb|jpy|sek|nok|dkk|pln|kr)';
  const UNIT = `(?:secs?|seconds?|mins?|minutes?|hrs?|hours?|days?|weeks?|months?|years?|[kmgt]b|k?g|[kc]?m|${CURRENCY})`;
  /** What goes on by itself, or as others work: ages, prices, amounts, and numbers that only count the rows. */
  const PASSING = [
    /\b(?:just now|now|today|yesterday|(?:an?|\d+) ?[a-z]+ ago)\b|刚刚|今天|昨天|\d+ ?\p{L}+前/giu,
    // Offers end in so many seconds.
    /\d+:\d\d:\d\d/g,
    /[+-]?\p{Sc} ?\d[\d.,]*|[+-]?\d[\d.,]* ?[\p{Sc}%元]|(?<![\w.:/-])[+-]?\d+(?:[.,]\d+)+(?![\w.:/-])/gu,
    new RegExp(`\\b${CURRENCY} ?\\d[\\d.,]*|(?<![\\w#.:/-])\\d+(?: ?${UNIT}|[smhdw])\\b`, 'gi'),
    // A name would begin with a capital, and a month, too.
    /^\(?\d+\)? (?=[a-z]|\p{Script=Han})/u,
    /\b\d+ (?=(?:new|unread|left|selected|results?|messages?|items?)\b)/gi,
    /\(\d+\)|^\d{1,2}$/g,
  ];

  const piecesOf = text => text.split(BREAK).filter(page.saysSomething);
  /** The names, the numbers and the times of day. */
  const lastingOf = words =>
    words
      // In front, a longer number is that of the record.
      .map((piece, place) => (place === 0 ? piece.replace(/^\d{3,}$/, '#$&') : piece))
      .map(piece => PASSING.reduce((rest, passing) => rest.replace(passing, ''), piece).trim())
      .filter(page.saysSomething);
  const hasNumber = piece => /\d/.test(piece);
  /** Such as #41, Order 250 or INV-2041, but no time or date. */
  const isId = piece => /#\d|\p{L}[ -]?\d+$/u.test(piece);
  /** Whether these are the same words, but for numbers of things and a state that `others` have, too. */
  const isSameSaid = (then, now, others) => {
    const after = lastingOf(now);
    const isKept = piece => after.includes(piece);
    const before = lastingOf(then);
    const isLasting = before.every(isKept);
    const isMostlyKept = () => then.filter(piece => now.includes(piece)).length >= then.length / 2;
    if (isLasting && (then.length === 1 || isMostlyKept())) return true;
    const known = new Set(others?.flatMap(lastingOf));
    const own = before.filter(piece => !known.has(piece));
    // Beside words that others have, too, another distance and another price are another offer.
    if (isLasting) return own.length > 0;
    const telling = own.filter(piece => !/^\d+$/.test(piece));
    const numbers = telling.filter(hasNumber);
    if (numbers.some(isId) && numbers.every(isKept)) return true;
    // Of the only one, nobody knows what is a state: it stands behind what tells the record.
    if (others?.length === 0 && telling.length > 2 && !hasNumber(telling.at(-1))) telling.pop();
    return telling.length > 0 && telling.every(isKept);
  };

  return { piecesOf, isSameSaid };
};
