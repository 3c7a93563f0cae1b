/** The runs of an app: those of the workflow that is meant. */
export { listRuns, readRun } from './history.ts';
export { runApp } from './run.ts';
