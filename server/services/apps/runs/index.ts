/** The runs of an app: those of the workflow that is meant. */
export { listRuns, NEVER_RUN, readNewestRun, readRun } from './history.ts';
export { runApp, runForPage } from './run.ts';
export { isEmpty } from './target.ts';
