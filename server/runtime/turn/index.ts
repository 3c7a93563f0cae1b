export { safeUrl, sanitizeResult } from './browserSafety.ts';
export { runTurn } from './runTurn.ts';
