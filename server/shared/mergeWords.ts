/** Pages of the index that one step writes: some milliseconds. */
const PAGES = 50;

interface WordIndex {
  /** Gives the index its command `merge` with this number. */
  merge: (pages: number) => unknown;
  /** How many rows the connection has changed so far. */
  countChanges: () => number;
}

/**
 * Merges the parts of a full-text index into one, a step at a time. Until then the words of deleted rows can be read in the
 * file.
 */
export function* mergeWords({ merge, countChanges }: WordIndex): Generator<void> {
  const step = (pages: number) => {
    const before = countChanges();
    merge(pages);
    // The command itself counts as one.
    return countChanges() - before > 1;
  };
  // A number below zero begins with all parts.
  for (let isBusy = step(-PAGES); isBusy; isBusy = step(PAGES)) yield;
}
