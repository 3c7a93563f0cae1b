export { driveTable } from './driveTable.ts';
export { watchRetriedExecution } from './settle.ts';
export { startBatch } from './startBatch.ts';
export { reconcileBatches } from './unfinished.ts';
export { waitForExecution, waitForJob } from './waiting.ts';
