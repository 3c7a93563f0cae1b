export { describeNode } from './describeNode.ts';
export { onlyNodeOf, validateMapLaunch, validateReturnWorker } from './launch.ts';
export { findFile, findOutput, listOutputs } from './outputs.ts';
export { computeOverview } from './overview.ts';
export { listRuns, readRun } from './runs.ts';
