const REST_MS = 10_000;

/** What could not be stored yet, in its order. */
const unstored = new Set<() => void>();
let timer: NodeJS.Timeout | undefined;

/** Stores what must not be lost: now, or as soon as the disk has room again. */
export function keepTrying(write: () => void): void {
  unstored.add(write);
  clearTimeout(timer);
  // What one of them sets off may have stored others.
  for (const each of [...unstored]) if (unstored.delete(each)) tryToStore(each);
  if (unstored.size > 0) timer = setTimeout(keepTrying, REST_MS, () => {}).unref();
}

function tryToStore(write: () => void): void {
  try {
    write();
  } catch (error) {
    unstored.add(write);
    console.error('[Storage] Something is not stored yet:', (error as Error).message);
  }
}
