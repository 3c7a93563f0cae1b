export { cancelByTaskId, runCrew } from './runs.ts';
