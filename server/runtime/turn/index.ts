export { AGENT_MAX_ITERATIONS, runTurn } from './runTurn.ts';
