// Numbers that run on: each comes from the one before it, while the next record of a list has numbers of its own.
page => {
  /** Who shows requests one after the other leaves people the time to read them. */
  const SOON_MS = 3000;
  const FEWEST_STEPS = 2;
  /** Clocks take equal steps, and counters small ones. What doesn't has to go on in its direction for longer. */
  const MANY_STEPS = 4;
  const SMALL = 0.1;
  /** What changes beside it, such as the share that is done: by one in a second. */
  const SLOW = 1 / 1000;
  /** Clocks are also written in parts, as in 4 min 59 s, whose seconds begin anew. */
  const PARTED = /(?<=\d)\s*(?::|\p{L}{1,8})\s*(?=\d{1,2}(?!\d))/gu;

  /** Many languages have digits of their own, ten in a row. */
  const digitOf = sign => {
    const code = sign.codePointAt(0);
    const row = code - (code % 16);
    return code - row - (/\p{Nd}/u.test(String.fromCodePoint(row)) ? 0 : 6);
  };
  const amountOf = number => {
    const plain = number.includes(':') ? number : number.replace(/[.,'’](?=\d{3}(?!\d))/g, '');
    return plain.split(':').reduce((sum, part) => sum * 60 + Number.parseFloat(part.replace(',', '.')), 0);
  };
  const amountsIn = texts => {
    const said = texts
      .join(' ')
      .replace(/\p{Nd}/gu, digitOf)
      .replace(/[٫٬]/g, ',');
    return (said.replace(PARTED, ':').match(/\d+(?:[.,:'’]\d+)*/g) ?? []).map(amountOf);
  };

  const stepsOf = (looks, place) =>
    looks.slice(1).map(({ amounts }, at) => amounts[place] - looks[at].amounts[place]);
  const hasTurned = steps => steps.some(step => step > 0) && steps.some(step => step < 0);
  /** Whether a number may have come so far in its time. */
  const isInReach = ({ way, pace, most }, step, time) =>
    step * way >= 0 && Math.abs(step) <= 1.5 * pace * time + most;
  /** How a number runs on, or stays. The first look is that of the snapshot. */
  const findRun = (looks, place) => {
    const [first, ...steps] = stepsOf(looks, place);
    const taken = steps.filter(Boolean);
    if (!first && taken.length === 0) return { way: 0, pace: 0, most: 0 };
    const isEven = taken.every(step => Math.abs(step - taken[0]) < 1e-6);
    const isSmall = taken.every(step => Math.abs(step) <= SMALL * Math.abs(looks.at(-1).amounts[place]));
    if (!isEven && !isSmall && taken.length < MANY_STEPS) return null;
    const time = looks.at(-1).at - looks[1].at;
    const run = {
      way: Math.sign(first || taken[0]),
      pace: taken.length < FEWEST_STEPS ? SLOW : Math.abs(taken.reduce((sum, step) => sum + step)) / time,
      most: Math.max(1, ...taken.map(Math.abs)),
    };
    return isInReach(run, first, looks[1].at - looks[0].at) ? run : null;
  };

  /**
   * Whether the numbers of `then` have run on to those of `now`: that shows when they go on doing so. Until then, the
   * script looks again. `known` keeps what was seen of them.
   */
  const hasRunOn = (known, then, now) => {
    const look = { at: Date.now(), amounts: amountsIn(now) };
    const places = [...look.amounts.keys()];
    if (known.runs) {
      const looks = [known.last, look];
      known.last = look;
      const isOn = place => isInReach(known.runs[place], stepsOf(looks, place)[0], look.at - looks[0].at);
      known.isOther ||= !places.every(isOn);
      return !known.isOther;
    }
    known.looks = (known.looks ?? []).filter(({ at }) => look.at - at < SOON_MS);
    if (String(known.looks.at(-1)?.amounts) !== String(look.amounts)) known.looks.push(look);
    const looks = [{ at: page.control().listedAt, amounts: amountsIn(then) }, ...known.looks];
    known.isOther ||= places.some(place => hasTurned(stepsOf(looks, place)));
    const runs = places.map(place => findRun(looks, place));
    const isRunning = !known.isOther && known.looks.length > FEWEST_STEPS && runs.every(Boolean);
    if (isRunning) Object.assign(known, { runs, last: look });
    page.isUnsure = !isRunning && !known.isOther;
    return isRunning;
  };

  return { hasRunOn };
};
