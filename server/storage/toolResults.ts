import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { DATA_DIR } from '../config.ts';
import { leadsInto } from './places.ts';

/** What tools have answered that was too much for a model at once, whole and as it came. */
const FOLDER = join(DATA_DIR, 'scratch', 'tool-results');

let lastStamp = 0;

/** Answers the path of the new file. */
export async function keepToolResult(name: string, result: string): Promise<string> {
  // Two results of the same millisecond must not share a file.
  lastStamp = Math.max(Date.now(), lastStamp + 1);
  const path = join(FOLDER, `${lastStamp}-${name}.log`.replace(/[/\\]/g, '_'));
  await mkdir(FOLDER, { recursive: true });
  await writeFile(path, result);
  return path;
}

export const isToolResult = (path: string): boolean => leadsInto(path, FOLDER);
