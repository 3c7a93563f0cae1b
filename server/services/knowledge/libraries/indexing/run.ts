import { t } from '../../../../i18n/index.ts';
import { type EntryRow, listEntryRows } from '../../../../models/libraries.ts';
import type { IndexRun, IndexStep, UnreadFile } from '../../../../shared/records/libraries.ts';
import { fileKind } from '../../../../shared/rules/files/fileKind.ts';
import { FileError, openFileReader } from '../../reading/index.ts';
import { filePath, rawFile } from '../folder.ts';
import { renewNeighbours } from '../neighbours.ts';
import { indexFile, keepUnread } from './indexFile.ts';
import { readAhead } from './readFile.ts';

export interface RunOptions {
  /** Joins what was indexed together; by default a label of its own for each run. */
  batchLabel?: string;
  /** Hears how far the run is, in percent and in words, and which step that was. */
  report?: (percent: number, message: string, step?: IndexStep) => void;
  signal: AbortSignal;
}

const STEPS: Record<IndexStep['type'], string> = {
  reading: '解析',
  finished: '完成',
  skipped: '跳过不支持格式',
};

/** What is left of the way is for the end of a run. */
const FILES_PERCENT = 90;

/** Indexes files one after another. One that can't be read costs nothing but itself, and is named in the result. */
export async function run(
  libraryId: string,
  files: string[],
  { batchLabel, report = () => {}, signal }: RunOptions,
): Promise<IndexRun> {
  const batchId = batchLabel || `batch-${Date.now()}`;
  const entries = entriesByFile(libraryId);
  const changed: string[] = [];
  const failed: UnreadFile[] = [];
  await using reader = openFileReader();
  signal.addEventListener('abort', reader.end, { once: true });
  const supported = files.filter(isSupported);
  const readNext = readAhead(
    supported.map(name => rawFile(libraryId, name)),
    reader,
  );
  for (const [index, name] of files.entries()) {
    signal.throwIfAborted();
    const tell = (type: IndexStep['type'], done: number) =>
      report(Math.floor((done / files.length) * FILES_PERCENT), `${STEPS[type]} ${name}`, {
        type,
        file: name,
      });
    tell('reading', index);
    if (!isSupported(name)) {
      tell('skipped', index + 1);
      failed.push({ file: name, error: t('api.library.unread.unsupported') });
      continue;
    }
    const path = rawFile(libraryId, name);
    const file = { libraryId, name, entry: entries.get(path), batchId };
    try {
      const entry = await indexFile(file, await readNext(), signal);
      entries.set(path, entry);
      changed.push(entry.id);
    } catch (error) {
      signal.throwIfAborted();
      console.warn(`[LibraryEngine] 索引 ${name} 失败:`, (error as Error).message);
      failed.push({ file: name, error: describeFailure(error as Error) });
      // Meanwhile the user may have deleted it.
      if (error instanceof FileError) await keepUnread(file, error).catch(() => {});
    }
    tell('finished', index + 1);
  }
  signal.removeEventListener('abort', reader.end);
  await renewNeighbours(libraryId, changed, signal);
  console.log(`[LibraryEngine] ${libraryId}: 索引 ${changed.length}/${files.length} 个文件（${batchId}）`);
  return { indexed: changed.length, batchId, ...(failed.length > 0 && { failed }) };
}

export const isSupported = (name: string): boolean => fileKind(name) !== 'unsupported';

/** The entries of a library by the files that they stand for; of several for one file, the first. */
export function entriesByFile(libraryId: string): Map<string, EntryRow> {
  const rows = listEntryRows(libraryId).toReversed();
  return new Map(rows.flatMap(row => (row.source_path ? [[filePath(row.source_path), row] as const] : [])));
}

const describeFailure = (error: Error): string =>
  error instanceof FileError ? t(`api.library.unread.${error.code}`) : error.message;
