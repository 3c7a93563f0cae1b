/** The business map, its tables, and what the runs of jobs and triggers ask about them. */
export {
  driveTable,
  reconcileBatches,
  startBatch,
  waitForExecution,
  waitForJob,
  watchRetriedExecution,
} from './batches/index.ts';
export { onExecutionTerminal, retryCloseout } from './closeout/index.ts';
export * from './contracts/index.ts';
export * from './knowledge/index.ts';
export * from './mapTableGateway/index.ts';
export { getContract, nodeContext } from './nodes.ts';
export * from './packages/index.ts';
export * from './runs/index.ts';
export * from './structure/index.ts';
export {
  addField,
  claimRows,
  countValues,
  createTable,
  deleteField,
  deleteTable,
  isOvertaken,
  updateField,
  updateTable,
  updateTableSchema,
  watchClaims,
  withFileNames,
  workersOf,
} from './tables/index.ts';
export { refuseTeamShell } from './team.ts';
export { syncExisting, unwireTable, wireUpstream } from './wiring/index.ts';
