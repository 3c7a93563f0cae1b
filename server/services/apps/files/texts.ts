import { isRecord } from '../../../shared/isRecord.ts';
import { safeRuntimePath } from '../declaration/index.ts';
import type { FileChange } from './change.ts';
import { MAX_FILE_BYTES, MAX_FILES, MAX_TOTAL_BYTES } from './limits.ts';
import { refuseFiles } from './refusals.ts';

/** The programs that somebody has edited, as path and text; refused when they are too many or lead elsewhere. */
export function normalizeFiles(files: unknown): [string, string][] {
  if (!isRecord(files)) throw refuseFiles('textMap');
  const entries = Object.entries(files);
  if (entries.length > MAX_FILES) throw refuseFiles('tooManyTexts');
  const folders = new Set(entries.flatMap(([path]) => foldersOf(path)));
  let total = 0;
  for (const [path, text] of entries) {
    const canBe = safeRuntimePath(path) && path.split('/').every(isShort) && !folders.has(path);
    if (!canBe || path.includes('/node_modules/')) throw refuseFiles('runtimePath', path);
    if (typeof text !== 'string') throw refuseFiles('noText', path);
    const size = Buffer.byteLength(text);
    if (size > MAX_FILE_BYTES) throw refuseFiles('textTooLarge', path);
    total += size;
  }
  if (total > MAX_TOTAL_BYTES) throw refuseFiles('textsTooLarge');
  return entries as [string, string][];
}

/** No file system takes longer names. */
const isShort = (name: string): boolean => Buffer.byteLength(name) <= 255;

/** The folders in which a file lies. */
function foldersOf(path: string): string[] {
  const names = path.split('/').slice(0, -1);
  return names.map((_name, index) => names.slice(0, index + 1).join('/'));
}

/** Prepares what differs from the texts as they are now; a text that is no longer among them goes. */
export async function replaceTexts(
  change: FileChange,
  now: Record<string, string>,
  next: [string, string][],
): Promise<void> {
  const texts = new Map(next);
  for (const path of Object.keys(now)) if (!texts.has(path)) change.remove(path);
  // Each waits until it is on the disk.
  await Promise.all([...texts].map(([path, text]) => now[path] !== text && change.write(path, text)));
}
