import { diff3Merge } from 'node-diff3';

interface Versions {
  /** What both started from. */
  base: string;
  mine: string;
  theirs: string;
}

/**
 * Brings together what two have written at the same time, block by block. Where both changed the same block, mine
 * stays, and `isContested` says so; what both have added in one place is kept, mine first.
 */
export function mergeTexts({ base, mine, theirs }: Versions): { text: string; isContested: boolean } {
  if (mine === base || mine === theirs) return { text: theirs, isContested: false };
  if (theirs === base) return { text: mine, isContested: false };
  let isContested = false;
  const pieces = diff3Merge(piecesOf(mine), piecesOf(base), piecesOf(theirs)).flatMap(({ ok, conflict }) => {
    if (!conflict) return ok ?? [];
    const { a, o, b } = conflict;
    const both = addTo(a, o, b) ?? addTo(b, o, a);
    if (!both) isContested = true;
    return both ?? a;
  });
  return { text: pieces.join(''), isContested };
}

/** Blank lines are pieces of their own: text that is added at the end doesn't change the block before it. */
const piecesOf = (text: string): string[] => text.split(/((?:\r?\n[ \t]*){2,}|\r?\n$)/).filter(Boolean);

/** When `added` only adds to the pieces in front or behind, the other's change with that addition. */
function addTo(changed: string[], base: string[], added: string[]): string[] | undefined {
  const isSame = (pieces: string[]) => pieces.every((piece, at) => piece === base[at]);
  if (added.length < base.length) return undefined;
  if (isSame(added.slice(0, base.length))) return [...changed, ...added.slice(base.length)];
  if (isSame(added.slice(-base.length))) return [...added.slice(0, -base.length), ...changed];
  return undefined;
}
