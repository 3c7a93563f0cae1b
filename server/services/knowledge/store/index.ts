import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { DATA_DIR, programFile } from '../../../config.ts';
import { runElsewhere } from '../../../shared/programs/remote.ts';
import type { VectorStore } from './thread.ts';

export * from './records.ts';

export const DB_PATH = join(DATA_DIR, 'vectors.db');

const thread = runElsewhere<VectorStore>(
  () => new Worker(programFile('services/knowledge/store/thread.ts'), { workerData: { file: DB_PATH } }),
);

/**
 * All chunks of documents and files, and all memories of the agents, with their vectors. A search looks at every
 * vector there is, so all of this runs in a thread of its own; calls are done in the order in which they come.
 */
export const vectorStore = thread.functions;

export const closeVectorStore = thread.end;
