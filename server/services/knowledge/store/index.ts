import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { DATA_DIR, programFile } from '../../../config.ts';
import { runElsewhere } from '../../../shared/programs/remote.ts';
import { KB_LIBRARY_ID } from './records.ts';
import { beginsSoundly } from './renew.ts';
import type { VectorStore } from './thread.ts';

export * from './records.ts';

export const DB_PATH = join(DATA_DIR, 'vectors.db');

/** The end of the backend waits no longer for this; the next start goes on. */
const FORGET_AT_END_MS = 3000;

let heal = () => {};
/** Words of deleted texts still stand in the file. */
let isForgetting = false;

const thread = runElsewhere<VectorStore>(() => {
  const worker = new Worker(programFile('services/knowledge/store/thread.ts'), {
    workerData: { file: DB_PATH },
  });
  return worker.on('message', message => {
    if ('isRenewed' in message) heal();
    isForgetting = message.isForgetting ?? isForgetting;
  });
});

/**
 * All chunks of documents and files, and all memories of the agents, with their vectors. A search looks at every
 * vector there is, so all of this runs in a thread of its own; calls are done in the order in which they come.
 */
export const vectorStore = thread.functions;

export async function closeVectorStore(): Promise<void> {
  // What a killed backend has deleted stands beside the file until somebody opens and closes it.
  if (existsSync(`${DB_PATH}-wal`)) await vectorStore.countByLibrary(KB_LIBRARY_ID).catch(() => {});
  if (isForgetting) await vectorStore.forgetWords(FORGET_AT_END_MS).catch(() => {});
  await thread.end();
}

/**
 * A damaged file gives way to a new one when it is opened: at once, so that the user hears of it. When its damage shows
 * later, `healAgain` has to bring back what documents and libraries hold.
 */
export function watchDamage(healAgain: () => void): void {
  heal = healAgain;
  if (!beginsSoundly(DB_PATH)) void vectorStore.countByLibrary(KB_LIBRARY_ID).catch(() => {});
}
