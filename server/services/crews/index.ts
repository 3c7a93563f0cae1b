export { cancelByTaskId, endDeletedCrews, endRuns, runCrew } from './runs.ts';
