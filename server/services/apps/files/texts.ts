import { t } from '../../../i18n/index.ts';
import type texts from '../../../i18n/locales/zh-CN/appFiles.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { safeRuntimePath } from '../declaration/index.ts';
import type { FileChange } from './change.ts';
import { MAX_FILE_BYTES, MAX_FILES, MAX_TOTAL_BYTES } from './limits.ts';

/** The programs that somebody has edited, as path and text; refused when they are too many or lead elsewhere. */
export function normalizeFiles(files: unknown): [string, string][] {
  if (!isRecord(files)) throw refuse('textMap');
  const entries = Object.entries(files);
  if (entries.length > MAX_FILES) throw refuse('tooManyTexts');
  let total = 0;
  for (const [path, text] of entries) {
    if (!safeRuntimePath(path) || path.includes('/node_modules/')) throw refuse('runtimePath', path);
    if (typeof text !== 'string') throw refuse('noText', path);
    const size = Buffer.byteLength(text);
    if (size > MAX_FILE_BYTES) throw refuse('textTooLarge', path);
    total += size;
  }
  if (total > MAX_TOTAL_BYTES) throw refuse('textsTooLarge');
  return entries as [string, string][];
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

const refuse = (why: keyof typeof texts, path?: string): Refusal =>
  new Refusal(400, t(`appFiles.${why}`, { path }), { code: 'INVALID_FILES' });
