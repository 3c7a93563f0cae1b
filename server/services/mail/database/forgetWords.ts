import { setImmediate } from 'node:timers/promises';
import { mergeWords } from '../../../shared/mergeWords.ts';
import type { Statements } from './statements.ts';

/** Takes the words of deleted mails out of the index. */
export async function forgetWords(store: Statements): Promise<void> {
  const steps = mergeWords({
    merge: pages => store.run("INSERT INTO mail_fts (mail_fts, rank) VALUES ('merge', ?)", pages),
    countChanges: () => store.get<{ count: number }>('SELECT total_changes() AS count')!.count,
  });
  for (const _ of steps) await setImmediate();
}
