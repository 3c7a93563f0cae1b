import { createHash } from 'node:crypto';
import { closeSync, openSync, readSync, type Stats, statSync } from 'node:fs';

/** Used for one file after another. */
const chunk = Buffer.allocUnsafe(1024 * 1024);

/** What was found in files, by their paths; it holds as long as the file isn't written again. */
const known = new Map<string, { stamp: string; facts: Record<string, unknown> }>();

/** What `read` finds in a file. It is only asked when the file is new or has changed since the last time. */
export function learnOnce<Fact>(file: string, stats: Stats, name: string, read: () => Fact): Fact {
  const stamp = [stats.ino, stats.size, stats.mtimeMs, stats.ctimeMs].join();
  let entry = known.get(file);
  if (entry?.stamp !== stamp) {
    entry = { stamp, facts: {} };
    known.set(file, entry);
  }
  if (!(name in entry.facts)) entry.facts[name] = read();
  return entry.facts[name] as Fact;
}

/** The SHA-256 of a file's bytes, in lower-case hexadecimal. */
export function digestOf(file: string, stats: Stats): string {
  return learnOnce(file, stats, 'sha256', () => {
    const hash = createHash('sha256');
    const handle = openSync(file, 'r');
    try {
      for (let size = readSync(handle, chunk); size > 0; size = readSync(handle, chunk)) {
        hash.update(chunk.subarray(0, size));
      }
    } finally {
      closeSync(handle);
    }
    return hash.digest('hex');
  });
}

/** Undefined for what isn't there. */
export const statOf = (path: string): Stats | undefined => unlessGone(() => statSync(path));

/** What `read` finds; undefined when there is nothing, or nothing any more. */
export function unlessGone<Found>(read: () => Found): Found | undefined {
  try {
    return read();
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes(String((error as NodeJS.ErrnoException).code))) return undefined;
    throw error;
  }
}
