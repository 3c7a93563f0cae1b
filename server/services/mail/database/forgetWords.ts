import { setImmediate } from 'node:timers/promises';
import type { Statements } from './statements.ts';

/** Pages of the index that are written before others have their turn. */
const PAGES = 50;

/** Takes the words of deleted mails out of the index, where they stand until its parts are merged into one. */
export async function forgetWords(store: Statements): Promise<void> {
  const merge = (pages: number) => {
    const before = changesOf(store);
    store.run("INSERT INTO mail_fts (mail_fts, rank) VALUES ('merge', ?)", pages);
    // The command itself counts as one.
    return changesOf(store) - before > 1;
  };
  // A number below zero begins with all parts.
  for (let isBusy = merge(-PAGES); isBusy; isBusy = merge(PAGES)) await setImmediate();
}

const changesOf = (store: Statements): number =>
  store.get<{ count: number }>('SELECT total_changes() AS count')!.count;
