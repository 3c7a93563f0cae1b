import { stat } from 'node:fs/promises';
import type { FileStamp } from '../../../../shared/records/libraries.ts';

export async function stampOf(path: string): Promise<FileStamp> {
  const { mtimeMs, size } = await stat(path);
  return { mtime_ms: mtimeMs, size };
}

/** Whether a file still is as it was when this was noted. */
export const isCurrent = (noted: FileStamp | undefined, { mtime_ms, size }: FileStamp): boolean =>
  noted?.mtime_ms === mtime_ms && noted.size === size;
