/*
 * Creates, lists, changes and deletes libraries, each of which lives in two places: a row in the
 * database and a folder with README.md, schema.json and the files. Functions that take an id pass
 * it through existingLibrary first, so a malformed or unknown id is refused before a path is built
 * from it. Changes reach the disk before the database, and open pages are told by a broadcast once
 * both are done.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { broadcast } from '../../../events/sse.ts';
import { t } from '../../../i18n/index.ts';
import {
  changeLibraryRow,
  deleteLibraryRows,
  getLibraryRow,
  insertLibrary,
  type LibraryRow,
  listLibraryRows,
} from '../../../models/libraries.ts';
import type { Library } from '../../../shared/records/libraries.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { replaceFile } from '../../../storage/jsonFile.ts';
import { vectorStore } from '../store/index.ts';
import { isLibraryId, libraryDir } from './folder.ts';
import { deleteInPortions } from './indexing/chunks.ts';
import { endRuns, progressOfRuns } from './indexing/runs.ts';
import { DEFAULT_SCHEMA } from './schema.ts';

const FOLDERS = ['raw', 'extracted', 'assets', join('index', 'vectors')];

/** The newest first. */
export const listLibraries = (): Library[] =>
  listLibraryRows().map(row => {
    // Kept in memory by the runs; the member is absent when no run is reported for the library.
    const indexing = progressOfRuns.get(row.id);
    return { ...asLibrary(row), ...(indexing && { indexing }) };
  });

/**
 * Reads schema and metadata from the library's folder, so the schema shown here is that of
 * schema.json, not that of the row. A file that is absent or unreadable gives way to a default.
 */
export function getLibrary(id: string): Library & { metadata: unknown } {
  const row = existingLibrary(id);
  const noEntries = { library: id, version: '1.0', total_entries: 0, entries: [] };
  return {
    ...asLibrary(row),
    schema: readJson(join(libraryDir(id), 'schema.json')) ?? DEFAULT_SCHEMA,
    metadata: readJson(join(libraryDir(id), 'index', 'metadata.json')) ?? noEntries,
  };
}

/**
 * The folder is filled before the row is inserted: if writing fails, no library is listed that
 * lacks its files.
 */
export function createLibrary({
  name: givenName,
  description: givenDescription,
  schema = DEFAULT_SCHEMA,
}: {
  name?: string | null;
  description?: string | null;
  schema?: unknown;
}): Pick<Library, 'id' | 'name' | 'description'> {
  const name = givenName?.trim();
  if (!name) throw new Refusal(400, t('api.library.nameRequired'));
  const description = givenDescription?.trim() ?? '';
  const id = randomUUID();
  const path = libraryDir(id);
  for (const folder of FOLDERS) mkdirSync(join(path, folder), { recursive: true });
  writeReadme(id, name, description);
  writeSchema(id, schema);
  insertLibrary({ id, name, description, path, schema_json: JSON.stringify(schema) });
  broadcast('library_created', { id, name });
  return { id, name, description };
}

interface LibraryChange {
  name?: string | null;
  description?: string | null;
  schema?: unknown;
}

/** Members that are absent keep their value. */
export function changeLibrary(id: string, change: LibraryChange): void {
  const row = existingLibrary(id);
  // Null counts as absent here, since a library can't be without a name.
  const name = change.name?.trim();
  // Null clears the description, while undefined keeps it.
  const description = change.description === undefined ? undefined : (change.description?.trim() ?? '');
  const { schema } = change;
  if (name === undefined && description === undefined && schema === undefined) return;
  // The README is rewritten only along with the name, and takes the stored description when no new
  // one is given.
  if (name !== undefined) writeReadme(id, name, description ?? row.description ?? '');
  if (schema !== undefined) writeSchema(id, schema);
  changeLibraryRow(id, {
    ...(name !== undefined && { name }),
    ...(description !== undefined && { description }),
    ...(schema !== undefined && { schema_json: JSON.stringify(schema) }),
  });
  broadcast('library_updated', { id });
}

/** Deletes a library with its files and all that was found in them. */
export async function deleteLibrary(id: string): Promise<void> {
  existingLibrary(id);
  // Comes first, so that running and waiting work is told to stop before its files vanish. It
  // fails with this refusal as its reason.
  endRuns(new Refusal(404, t('api.library.notFound')), id);
  // With force, a folder that is already gone is no error, so a deletion that failed later on can
  // be repeated.
  await rm(libraryDir(id), { recursive: true, force: true, maxRetries: 3 });
  await deleteInPortions(limit => vectorStore.deleteChunksByLibrary(id, limit));
  // The rows go last: as long as they are there, existingLibrary lets a second attempt through.
  deleteLibraryRows(id);
  broadcast('library_deleted', { id });
}

export function refuseOtherIds(id: string): void {
  if (!isLibraryId(id)) throw new Refusal(400, t('api.library.invalidId'));
}

export function existingLibrary(id: string): LibraryRow {
  refuseOtherIds(id);
  const row = getLibraryRow(id);
  if (!row) throw new Refusal(404, t('api.library.notFound'));
  return row;
}

/**
 * The path is worked out from the id instead of being taken from the row, so it stays right when
 * the data folder moves.
 */
const asLibrary = (row: LibraryRow): Library => ({
  id: row.id,
  name: row.name,
  description: row.description,
  path: libraryDir(row.id),
  schema: parseJson(row.schema_json ?? ''),
  createdAt: row.created_at,
  updatedAt: row.updated_at,
});

function writeReadme(id: string, name: string, description: string): void {
  replaceFile(join(libraryDir(id), 'README.md'), `# ${name}\n\n${description}`);
}

export function writeSchema(id: string, schema: unknown): void {
  replaceFile(join(libraryDir(id), 'schema.json'), JSON.stringify(schema, null, 2));
}

/** Null for a file that isn't there or can't be read: people and packages bring theirs. */
export function readJson(file: string): unknown {
  try {
    return parseJson(readFileSync(file, 'utf8'));
  } catch {
    return null;
  }
}

/**
 * Null for text that isn't JSON, which callers can't tell from a stored null.
 */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
