import { SHARE_ENV, Worker } from 'node:worker_threads';
import { programFile } from '../../../config.ts';
import { runElsewhere } from '../../../shared/programs/remote.ts';
import type { DiskOperations } from './operations.ts';

/**
 * Works on the files of apps while the backend goes on. The thread stays once it was needed: it remembers what it has
 * found in files that haven't changed.
 */
export const { functions: disk, end: endDisk } = startHelper();

/** The same for what may take seconds, and that nobody who saves should wait for. */
export const { functions: slowDisk, end: endSlowDisk } = startHelper();

function startHelper() {
  return runElsewhere<DiskOperations>(
    // The search path for the commands that apps use is completed after the start.
    () => new Worker(programFile('services/apps/disk/thread.ts'), { env: SHARE_ENV }),
  );
}
