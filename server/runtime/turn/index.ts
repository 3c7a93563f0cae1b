export { safeUrl, sanitizeResult } from './browserSafety.ts';
export { modelFaultOf } from './modelFault.ts';
export { runTurn } from './runTurn.ts';
