import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { readRecord } from '../../../../models/jsonColumns.ts';
import type { EntryRow } from '../../../../models/libraries.ts';
import { isNoSuchFile } from '../../../../shared/isNoSuchFile.ts';
import type { EntryMetadata } from '../../../../shared/records/libraries.ts';
import { fileKind } from '../../../../shared/rules/files/fileKind.ts';
import type { EntryState } from '../../store/index.ts';
import { filePath, isWithin, rawDir } from '../folder.ts';
import { isCurrent } from '../indexing/fileStamp.ts';

/** Entries that stand for the same file as another one that was changed later. */
export function duplicatesIn(entries: EntryRow[]): EntryRow[] {
  const latest = new Map<string, EntryRow>();
  const keyOf = (entry: EntryRow) => `${entry.library_id}/${filePath(entry.source_path!)}`;
  const named = entries.filter(entry => entry.source_path);
  for (const entry of named) {
    const other = latest.get(keyOf(entry));
    if (!other || (entry.updated_at ?? '') > (other.updated_at ?? '')) latest.set(keyOf(entry), entry);
  }
  return named.filter(entry => latest.get(keyOf(entry)) !== entry);
}

/** What an entry needs: nothing, to go because its file has gone, or better vectors. */
type Diagnosis = 'sound' | 'orphan' | 'ill';

export async function diagnose(
  entry: EntryRow,
  state: EntryState | undefined,
  needsVectors: boolean,
): Promise<Diagnosis> {
  if (!entry.source_path) return 'sound';
  const path = filePath(entry.source_path);
  const stats = await stat(path).catch(error => {
    // On a drive that doesn't answer it may still be there.
    if (!isNoSuchFile(error)) throw error;
    return null;
  });
  if (!stats?.isFile()) {
    const folder = rawDir(entry.library_id);
    const isOurs = path === folder || isWithin(folder, path);
    // A folder that is missing as a whole may be on a drive that comes back.
    return isOurs && existsSync(folder) ? 'orphan' : 'sound';
  }
  if (fileKind(path) === 'unsupported') return 'sound';
  if (state) return needsVectors ? 'ill' : 'sound';
  const { index_empty, index_failed } = readRecord<EntryMetadata>(entry.metadata_json) ?? {};
  const stamp = { mtime_ms: stats.mtimeMs, size: stats.size };
  return isCurrent(index_empty, stamp) || isCurrent(index_failed, stamp) ? 'sound' : 'ill';
}
