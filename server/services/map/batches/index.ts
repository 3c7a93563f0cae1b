export { driveTable } from './driveTable.ts';
export { watchRetriedExecution } from './settle.ts';
export { startBatch } from './startBatch.ts';
