/** What waits for the end of the open transaction; null while there is none. */
let waiting: (() => void)[] | null = null;

/** Runs `action` once what the open transaction has written is stored, and never if it fails; at once outside one. */
export function afterCommit(action: () => void): void {
  if (waiting) waiting.push(action);
  else action();
}

/**
 * Holds back what `commit` wants to do afterwards until it has returned. Inside another call it waits for that one;
 * what a failed call wanted to do is dropped.
 */
export function holdUntilCommit<T>(commit: () => T): T {
  const outer = waiting;
  const own: (() => void)[] = [];
  waiting = own;
  let result: T;
  try {
    result = commit();
  } finally {
    waiting = outer;
  }
  if (outer) outer.push(...own);
  else for (const action of own) runSafely(action);
  return result;
}

/** The rows are stored: a later action still runs, and the caller doesn't take its work for undone. */
function runSafely(action: () => void): void {
  try {
    action();
  } catch (error) {
    console.error('[DB] What follows a transaction failed:', error);
  }
}
