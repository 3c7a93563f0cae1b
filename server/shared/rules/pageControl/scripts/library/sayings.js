// Whether something still says the same, as far as that tells it from others.
page => {
  /** Where a name ends in a sentence, and a price, a number of things or an age begins. */
  const BREAK =
    /\s*[,;|·•]\s+|[，；、]|\s[-–—]\s|\s(?=[€$£¥]?\d+[.,]\d\d?\b|\(\d+\))|\s*(?=\d+ ?(?:[a-z]+ ago\b|\p{L}+前))/iu;
  const UNIT =
    '(?:s|secs?|seconds?|mins?|minutes?|h|hrs?|hours?|d|days?|w|weeks?|months?|years?|[kmgt]?b|k?g|[kcm]?m|l|left|items?|pcs|likes?|views?|comments?|repl(?:y|ies)|votes?|points?)\\b';
  const MONTH = '(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)';
  /** What goes on by itself, or as others work: ages, prices, amounts, and numbers that only count the rows. */
  const PASSING = [
    /\b(?:just now|now|today|yesterday|(?:an?|\d+) ?[a-z]+ ago)\b|刚刚|今天|昨天|\d+ ?\p{L}+前/giu,
    // Offers end in so many seconds.
    /\d+:\d\d:\d\d/g,
    /[+-]?[€$£¥] ?\d[\d.,]*|[+-]?\d[\d.,]* ?[€$£¥%元]|(?<![\w.:/-])[+-]?\d+(?:[.,]\d+)+(?![\w.:/-])/g,
    new RegExp(`(?<![\\w#.:/-])\\d+ ?${UNIT}`, 'gi'),
    new RegExp(`^\\(?\\d+\\)? (?!${MONTH})(?=\\p{L})`, 'iu'),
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
  const isNumber = piece => /^\d+$/.test(piece);
  /** Such as #41, Order 250 or INV-2041, but no time or date. */
  const isId = piece => /#\d|\p{L}[ -]?\d+$/u.test(piece);
  /** Whether these are the same words, but for numbers of things and a state that others have, too. */
  const isSameSaid = (then, now, others = []) => {
    const after = lastingOf(now);
    const isKept = piece => after.includes(piece);
    const before = lastingOf(then);
    if (before.every(isKept)) return true;
    const known = new Set(others.flatMap(lastingOf));
    const telling = before.filter(piece => !known.has(piece) && !isNumber(piece));
    if (telling.some(piece => isId(piece) && isKept(piece))) return true;
    // Of the only one, nobody knows what is a state: it stands behind what tells the record.
    if (others.length === 0 && telling.length > 2) telling.pop();
    return telling.length > 0 && telling.every(isKept);
  };

  return { piecesOf, isSameSaid };
};
