import { statSync } from 'node:fs';
import { ToolRefusal } from '../definition.ts';

const MAX_READ_SIZE = 10 * 1024 * 1024;

/** Refuses a path that doesn't lead to a file. */
export function checkFile(path: string): void {
  const stats = statSync(path, { throwIfNoEntry: false });
  if (!stats) throw new ToolRefusal(`File not found: ${path}`);
  if (!stats.isFile()) throw new ToolRefusal(`Not a file: ${path}`);
}

/** Refuses also a file that is too large to be read as a whole. */
export function checkReadable(path: string): void {
  checkFile(path);
  const { size } = statSync(path);
  if (size > MAX_READ_SIZE) throw new ToolRefusal(`File too large (${size} bytes, max ${MAX_READ_SIZE})`);
}
