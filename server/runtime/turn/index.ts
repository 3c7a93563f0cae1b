export { runTurn } from './runTurn.ts';
