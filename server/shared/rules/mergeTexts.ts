import { fenceBehind } from './codeFence.ts';

export interface Versions {
  /** What both started from. */
  base: string;
  mine: string;
  theirs: string;
}

/** The lines or blocks in which two versions of a text differ from the one they started from, and from each other. */
export interface Conflict {
  a: string[];
  o: string[];
  b: string[];
}

/** Finds where two versions differ, as `node-diff3` does. */
type Diff = (mine: string[], base: string[], theirs: string[]) => { ok?: string[]; conflict?: Conflict }[];

/** What stays where both have changed the same. */
export type Kept = 'both' | 'mine';

export interface Merged {
  text: string;
  /** Whether both have changed the same. */
  isContested: boolean;
}

const BLANK_LINE = '\n\n';
/** Lines that can stand one below the other without a blank line between them. */
const IN_LIST = /^\s*(?:[-+*]|\d+[.)])\s|^\s+\S/;

/**
 * Brings together what two have written at the same time: block by block, and within a block line by line. Where both
 * have changed the same, both versions stay, mine above theirs, or else only mine.
 */
export function mergeTextsBy(diff: Diff, { base, mine, theirs }: Versions, kept: Kept): Merged {
  if (mine === base || mine === theirs) return { text: theirs, isContested: false };
  if (theirs === base) return { text: mine, isContested: false };
  let isContested = false;
  const pieces = merge(diff, piecesOf(mine), piecesOf(base), piecesOf(theirs), conflict => {
    const { text, contested } = mergeLines(diff, conflict, kept);
    if (contested.length > 0) isContested = true;
    return kept === 'mine' || contested.every(line => IN_LIST.test(line)) ? [text] : bothOf(conflict);
  });
  return { text: pieces.join(''), isContested };
}

/** Merges the lines of a block, and answers with those that both have changed. */
function mergeLines(diff: Diff, { a, o, b }: Conflict, kept: Kept): { text: string; contested: string[] } {
  const linesOf = (pieces: string[]) => pieces.join('').split('\n');
  const contested: string[] = [];
  const lines = merge(diff, linesOf(a), linesOf(o), linesOf(b), conflict => {
    contested.push(...conflict.a, ...conflict.b);
    return kept === 'both' ? [...conflict.a, ...conflict.b] : conflict.a;
  });
  return { text: lines.join('\n'), contested };
}

/** One below the other. */
function bothOf({ a, b }: Conflict): string[] {
  const isParted = !a.at(-1)?.trim() || b.length === 0;
  return isParted ? [...a, ...b] : [...a, BLANK_LINE, ...b];
}

function merge(
  diff: Diff,
  mine: string[],
  base: string[],
  theirs: string[],
  settle: (conflict: Conflict) => string[],
): string[] {
  return diff(mine, base, theirs).flatMap(({ ok, conflict }) => {
    if (!conflict) return ok ?? [];
    const { a, o, b } = conflict;
    return addTo(a, o, b) ?? addTo(b, o, a) ?? oneByOne(conflict) ?? settle(conflict);
  });
}

/**
 * Blank lines are pieces of their own: text that is added at the end doesn't change the block before it. Those in a piece
 * of code part nothing.
 */
function piecesOf(text: string): string[] {
  const pieces: string[] = [];
  let fence: string | null = null;
  for (const piece of text.split(/((?:\r?\n[ \t]*){2,}|\r?\n$)/).filter(Boolean)) {
    if (fence) pieces.push(pieces.pop() + piece);
    else pieces.push(piece);
    fence = fenceBehind(piece, fence);
  }
  return pieces;
}

/** When `added` only adds to the pieces in front or behind, the other's change with that addition. */
function addTo(changed: string[], base: string[], added: string[]): string[] | undefined {
  const isSame = (pieces: string[]) => pieces.every((piece, at) => piece === base[at]);
  if (added.length < base.length) return undefined;
  if (isSame(added.slice(0, base.length))) return [...changed, ...added.slice(base.length)];
  if (isSame(added.slice(-base.length))) return [...added.slice(0, -base.length), ...changed];
  return undefined;
}

/** When the two have changed neighbours, the changes of both. */
export function oneByOne({ a, o, b }: Conflict): string[] | undefined {
  if (a.length !== o.length || b.length !== o.length) return undefined;
  const pieces = o.map((piece, at) =>
    a[at] === piece ? b[at] : [piece, a[at]].includes(b[at]) ? a[at] : undefined,
  );
  return pieces.includes(undefined) ? undefined : (pieces as string[]);
}
