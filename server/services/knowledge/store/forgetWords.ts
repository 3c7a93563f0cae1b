import type { Database } from 'better-sqlite3';
import { mergeWords } from '../../../shared/mergeWords.ts';
import { hasWordIndex } from './open.ts';

/** Says in the file that words of deleted texts still stand in its index. */
export function noteDeletion(db: Database): void {
  if (hasWordIndex(db)) db.pragma('user_version = 1');
}

export const hasDeletedWords = (db: Database): boolean => db.pragma('user_version', { simple: true }) === 1;

/**
 * Takes these words out of the index for so long; answers whether there is nothing more to do for now. On a full disk they
 * stay until somebody comes to the file again.
 */
export function forgetWords(db: Database, forMs: number): boolean {
  const end = performance.now() + forMs;
  const steps = mergeWords({
    merge: pages => db.prepare("INSERT INTO chunks_fts (chunks_fts, rank) VALUES ('merge', ?)").run(pages),
    countChanges: () => db.prepare('SELECT total_changes()').pluck().get() as number,
  });
  try {
    for (const _ of steps) if (performance.now() > end) return false;
    db.pragma('user_version = 0');
  } catch (error) {
    console.warn('[VectorStore] Deleted words stay in the index for now:', (error as Error).message);
  }
  return true;
}
