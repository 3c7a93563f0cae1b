import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isNoSuchFile } from '../../../../shared/isNoSuchFile.ts';
import type { EntryMetadata, FileStamp } from '../../../../shared/records/libraries.ts';
import { fileKind } from '../../../../shared/rules/files/fileKind.ts';
import type { EntryState } from '../../store/index.ts';
import { rawDir } from '../folder.ts';
import { isCurrent } from './fileStamp.ts';

export interface RawFile extends FileStamp {
  /** The path below the folder of uploaded files. */
  name: string;
}

/** The files of a library at any depth, as the file system lists them. */
export async function listRawFiles(libraryId: string): Promise<RawFile[]> {
  const folder = rawDir(libraryId);
  const names = await readdir(folder, { recursive: true }).catch(error => {
    throw isNoSuchFile(error) ? new Error(`图谱原始目录不存在: ${folder}`) : error;
  });
  const files: RawFile[] = [];
  for (const name of names) {
    const stats = await stat(join(folder, name)).catch(() => null);
    if (stats?.isFile()) files.push({ name, mtime_ms: stats.mtimeMs, size: stats.size });
  }
  return files;
}

/** Whether a file has to be read: it is new, was changed, or hasn't got as far as the index. */
export function isDue(
  file: RawFile,
  metadata: EntryMetadata | undefined,
  state: EntryState | undefined,
): boolean {
  if (fileKind(file.name) === 'unsupported') return false;
  if (!metadata || metadata.index_partial) return true;
  if (!state) return !isCurrent(metadata.index_empty, file);
  const { index_read: read } = metadata;
  // In a copy from elsewhere, the files have got times of their own.
  if (read && read.at === state.indexedAt) return !isCurrent(read, file);
  return !state.indexedAt || new Date(file.mtime_ms).toISOString() > state.indexedAt;
}
