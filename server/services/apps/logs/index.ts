/** What the programs of apps print, and why they failed. Nothing of it ever leaves the machine. */
export { type ErrorContext, normalizeError } from './errors.ts';
export { attempts, query } from './query.ts';
export { createWriter, type LogWriter } from './writer.ts';
