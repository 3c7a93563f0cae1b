export { cancelByTaskId, endRuns, runCrew } from './runs.ts';
