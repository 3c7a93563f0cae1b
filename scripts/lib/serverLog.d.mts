/**
 * Gives TypeScript callers the types of the functions in serverLog.mjs.
 */
export function openLog(dataDir: string): { path: string; file: number };
export function rotateLog(dataDir: string): string[];
