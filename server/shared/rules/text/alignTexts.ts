/** Finds where two lists differ, as `diffIndices` of `node-diff3` does: each range is a place and a length. */
export type Diff = (before: string[], after: string[]) => { buffer1: number[]; buffer2: number[] }[];

/** More pairs than this take too long to be compared one with one. */
const MOST_PAIRS = 40_000;
/** What replaces a text stands in its place, even when the two have nothing in common. */
const FOR_PAIR = 0.1;

/**
 * Where each text of a list stands in a later version of it; undefined for what has gone. Of those that were changed,
 * each is the one that resembles it most.
 */
export function alignTexts(diff: Diff, before: string[], after: string[]): (number | undefined)[] {
  const places: (number | undefined)[] = before.map(() => undefined);
  const alignPart = ([start, count]: number[], [next, nextCount]: number[], isDivided = false): void => {
    let [from, to, at, end] = [start!, start! + count!, next!, next! + nextCount!];
    while (from < to && at < end && before[from] === after[at]) places[from++] = at++;
    while (from < to && at < end && before[to - 1] === after[end - 1]) places[--to] = --end;
    if (from === to || at === end) return;
    const [old, now] = [before.slice(from, to), after.slice(at, end)];
    if (old.length * now.length <= MOST_PAIRS) {
      for (const [index, place] of likeliestPairs(old, now)) places[from + index] = at + place;
    } else if (isDivided) {
      for (let index = 0; index < Math.min(old.length, now.length); index++)
        places[from + index] = at + index;
    } else {
      let [passed, reached] = [0, 0];
      const keepUntil = (index: number) => {
        while (passed < index) places[from + passed++] = at + reached++;
      };
      for (const { buffer1, buffer2 } of diff(old, now)) {
        keepUntil(buffer1[0]!);
        alignPart([from + buffer1[0]!, buffer1[1]!], [at + buffer2[0]!, buffer2[1]!], true);
        passed += buffer1[1]!;
        reached += buffer2[1]!;
      }
      keepUntil(old.length);
    }
  };
  alignPart([0, before.length], [0, after.length]);
  return places;
}

/** As many equal ones as there can be, and of the others rather one very similar pair than two that are less so. */
function likeliestPairs(before: string[], after: string[]): [number, number][] {
  const width = after.length + 1;
  const best = new Float64Array((before.length + 1) * width);
  const forEqual = 2 * Math.min(before.length, after.length) + 1;
  const [known, knownAfter] = [before, after].map(texts => texts.map((text): Known => [text, wordsOf(text)]));
  /** What taking these two for the same adds to the best of what follows them. */
  const withPair = (from: number, at: number): number => {
    const isEqual = before[from] === after[at];
    const worth = isEqual ? forEqual : FOR_PAIR + similarity(known![from]!, knownAfter![at]!) ** 2;
    return worth + best[(from + 1) * width + at + 1]!;
  };
  for (let from = before.length - 1; from >= 0; from--) {
    for (let at = after.length - 1; at >= 0; at--) {
      const place = from * width + at;
      best[place] = Math.max(best[place + width]!, best[place + 1]!, withPair(from, at));
    }
  }
  const pairs: [number, number][] = [];
  for (let from = 0, at = 0; from < before.length && at < after.length; ) {
    const place = from * width + at;
    if (best[place] === withPair(from, at)) pairs.push([from++, at++]);
    else if (best[place] === best[place + 1]) at++;
    else from++;
  }
  return pairs;
}

const WORD = /\p{Ideographic}|(?:(?!\p{Ideographic})[\p{L}\p{N}])+/gu;
const wordsOf = (text: string): Set<string> => new Set(text.match(WORD));

/** Which share of two texts is in both: of their words, and of their signs from either end. */
function similarity([text, words]: Known, [other, otherWords]: Known): number {
  const { start, end } = commonEnds(text, other);
  let common = 0;
  for (const word of words) if (otherWords.has(word)) common++;
  return (shareOf(start + end, text.length, other.length) + shareOf(common, words.size, otherWords.size)) / 2;
}

type Known = [text: string, words: Set<string>];

/** What is left of a text says more than what has been added to it. */
const shareOf = (common: number, before: number, after: number): number =>
  common * (0.75 / (before || 1) + 0.25 / (after || 1));

/** How much two texts, or lists of them, have in common at the start, and how much of the rest at the end. */
export function commonEnds(
  one: ArrayLike<string>,
  other: ArrayLike<string>,
): Record<'start' | 'end', number> {
  const least = Math.min(one.length, other.length);
  let start = 0;
  while (start < least && one[start] === other[start]) start++;
  let end = 0;
  while (end < least - start && one[one.length - 1 - end] === other[other.length - 1 - end]) end++;
  return { start, end };
}
