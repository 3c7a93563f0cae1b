/*
 * Lists, shows and deletes the entries of a library, and finds the raw files behind them. Rows
 * come from the database and leave as records with whole paths. Paths in rows aren't relied on: a
 * file is served, read or removed only after `ownFile` has placed it within the right part of its
 * library. Deleting goes from the files to the row and then to the vectors, and a failure at the
 * files or vectors is logged without stopping the rest.
 */
import { existsSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { broadcast } from '../../../events/sse.ts';
import { t } from '../../../i18n/index.ts';
import { readRecord } from '../../../models/jsonColumns.ts';
import {
  countEntries,
  deleteEntryRow,
  type EntryRow,
  findEntriesOfFile,
  getEntryRow,
  pageOfEntries,
} from '../../../models/libraries.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type {
  EntryMetadata,
  LibraryEntry,
  LibraryEntryDetail,
  LibraryEntryPage,
} from '../../../shared/records/libraries.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { replaceFile } from '../../../storage/jsonFile.ts';
import { vectorStore } from '../store/index.ts';
import { filePath, libraryDir, ownFile } from './folder.ts';
import { deleteInPortions } from './indexing/chunks.ts';
import { readJson, refuseOtherIds } from './manage.ts';

/** The newest first. */
export function listEntries(libraryId: string, limit: number, offset: number): LibraryEntryPage {
  refuseOtherIds(libraryId);
  const entries = pageOfEntries(libraryId, limit, offset).map(asEntry);
  return { entries, total: countEntries(libraryId), limit, offset };
}

export function getEntry(libraryId: string, id: string): LibraryEntryDetail {
  const row = existingEntry(libraryId, id);
  // Null when the row names nothing, or something outside the library's `extracted` folder; the
  // detail then has null as its content, while the path is still shown.
  const extracted = ownFile(libraryId, row.extracted_path, 'extracted');
  return {
    ...asEntry(row),
    rawUrl: rawUrl(row),
    content: extracted && readJson(join(extracted, 'content.json')),
  };
}

/**
 * Paths that are null or empty stay so: resolving an empty one would answer the data directory
 * itself.
 */
export const asEntry = (row: EntryRow): LibraryEntry => ({
  id: row.id,
  libraryId: row.library_id,
  sourcePath: row.source_path && filePath(row.source_path),
  extractedPath: row.extracted_path && filePath(row.extracted_path),
  contentSummary: row.content_summary,
  metadata: readRecord<EntryMetadata>(row.metadata_json),
  batchId: row.batch_id,
  createdAt: row.created_at,
  updatedAt: row.updated_at,
});

/** The file of an entry by its name. The entry decides where several files have this name; otherwise the first does. */
export function findRawFile(libraryId: string, name: string, entryId?: string): string {
  refuseOtherIds(libraryId);
  // A name is a single part of a path. Two dots in a row are refused anywhere, so `a..b.pdf` is
  // invalid too.
  if (/[/\\]/.test(name) || name.includes('..')) throw new Refusal(400, 'Invalid filename');
  // With an entry id only that entry will do: if it has no file of this name the answer is 404,
  // not the file of another entry.
  const entry = findEntriesOfFile(libraryId, name).find(({ id }) => !entryId || id === entryId);
  const file = entry && ownFile(libraryId, entry.source_path, 'raw');
  if (!file) throw new Refusal(404, 'File not found');
  return file;
}

/**
 * The plain address leads to the first entry with this name, as `findRawFile` chooses it. Of two
 * entries with `x.pdf`, the first gets `/raw/x.pdf` and the second `/raw/x.pdf?entry=<id>`. Both
 * functions must go on using the same lookup, or addresses would lead to the wrong file.
 */
function rawUrl({ id, library_id: libraryId, source_path: path }: EntryRow): string | null {
  if (!path) return null;
  const name = baseName(path);
  // Encodes just the characters that would change how the address is read: `a#1.pdf` becomes
  // `a%231.pdf`.
  const url = `/api/libraries/${libraryId}/raw/${name.replace(/[%#?]/g, encodeURIComponent)}`;
  return findEntriesOfFile(libraryId, name)[0]?.id === id ? url : `${url}?entry=${id}`;
}

/**
 * Backslashes count as separators on every platform; elsewhere than on Windows `basename` would
 * take `raw\x.pdf` for one name.
 */
const baseName = (path: string): string => basename(path.replaceAll('\\', '/'));

/** Deletes an entry with its file, which the next indexing run would find again. */
export async function deleteEntry(libraryId: string, id: string): Promise<void> {
  // The row is loaded before anything is removed, as it holds both paths, and it is deleted only
  // after the files.
  const row = existingEntry(libraryId, id);
  removeFiles(row, 'source_path', 'raw', 'source');
  removeFiles(row, 'extracted_path', 'extracted', 'extracted path');
  markDeprecated(libraryId, id);
  await forgetEntry(libraryId, id);
}

/** Deletes an entry and what was found in its file. */
export async function forgetEntry(libraryId: string, id: string): Promise<void> {
  // The row goes first: chunks that are left behind then belong to no entry, and that is how
  // `healLibraryVectors` recognises them.
  deleteEntryRow(libraryId, id);
  broadcast('library_entry_deleted', { libraryId, entryId: id });
  // What fails here is made up for after the next start.
  await deleteInPortions(limit => vectorStore.deleteChunksByEntry(id, limit)).catch(error =>
    console.warn(`[LibraryDelete] ${id}:`, (error as Error).message),
  );
}

function removeFiles(
  row: EntryRow,
  column: 'source_path' | 'extracted_path',
  part: 'raw' | 'extracted',
  name: string,
): void {
  const stored = row[column];
  // A file that is already gone needs no warning. `ownFile` answers null for it as well, so
  // without this check it would be logged as lying outside the library.
  if (!stored || !existsSync(filePath(stored))) return;
  const own = ownFile(row.library_id, stored, part);
  try {
    // The path has its links resolved, and may be a folder, as extracted content is.
    if (own) rmSync(own, { recursive: true });
    else console.warn(`[LibraryDelete] Skip ${name} outside library ${row.library_id}: ${row.id}`);
  } catch (error) {
    const { message } = error as Error;
    console.warn(`[LibraryDelete] Failed to remove files for entry ${row.id}:`, message);
  }
}

/** Earlier releases kept a list of all entries beside them. */
function markDeprecated(libraryId: string, id: string): void {
  const file = join(libraryDir(libraryId), 'index', 'metadata.json');
  const index = readJson(file);
  if (!isRecord(index) || !Array.isArray(index.entries)) return;
  const entry = index.entries.find(item => isRecord(item) && item.id === id);
  if (!entry) return;
  // Changes the item within `index`, so the whole list is written back with its other fields kept.
  Object.assign(entry, { status: 'deprecated', deprecatedAt: new Date().toISOString() });
  replaceFile(file, JSON.stringify(index, null, 2));
}

function existingEntry(libraryId: string, id: string): EntryRow {
  refuseOtherIds(libraryId);
  const row = getEntryRow(libraryId, id);
  if (!row) throw new Refusal(404, t('api.library.entryNotFound'));
  return row;
}
