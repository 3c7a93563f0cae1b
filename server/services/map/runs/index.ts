export { findFile, findOutput, listOutputs } from './outputs.ts';
export { computeOverview } from './overview.ts';
export { listRuns, readRun } from './runs.ts';
