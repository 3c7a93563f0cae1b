export { cancelByTaskId, currentTask, endDeletedCrews, endRuns, runCrew } from './runs.ts';
