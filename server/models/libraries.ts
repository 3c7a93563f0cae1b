import { holdsText } from '../shared/likePattern.ts';
import { queryAll, queryGet, queryRun, runTransaction } from './db.ts';
import { keepNameOnMap } from './map/lastNames.ts';

export interface LibraryRow {
  id: string;
  name: string;
  description: string | null;
  /** Where the library was when the row was written; its folder is known by its id. */
  path: string;
  schema_json: string | null;
  created_at: string;
  updated_at: string;
}

export interface EntryRow {
  id: string;
  library_id: string;
  /** The path within the data directory, which may be moved. */
  source_path: string | null;
  extracted_path: string | null;
  content_summary: string | null;
  metadata_json: string | null;
  batch_id: string | null;
  created_at: string;
  updated_at: string;
}

export interface NodePosition {
  id: string;
  x: number;
  y: number;
}

/** Rows come with times in two forms, and several in one second. */
const NEWEST_FIRST = 'ORDER BY julianday(created_at) DESC, rowid DESC';
const LATEST_CHANGED_FIRST = 'ORDER BY julianday(updated_at) DESC, rowid DESC';
/** No entry contains a longer text, and SQLite takes none for a pattern. */
const LONGEST_PATTERN = 10_000;

export const listLibraryRows = (): LibraryRow[] => queryAll(`SELECT * FROM libraries ${NEWEST_FIRST}`);

export const getLibraryRow = (id: string): LibraryRow | null =>
  queryGet('SELECT * FROM libraries WHERE id = ?', [id]);

export function insertLibrary({
  id,
  name,
  description,
  path,
  schema_json,
}: Omit<LibraryRow, 'created_at' | 'updated_at'>): void {
  queryRun('INSERT INTO libraries (id, name, description, path, schema_json) VALUES (?, ?, ?, ?, ?)', [
    id,
    name,
    description,
    path,
    schema_json,
  ]);
}

/**
 * Puts a library with these entries in the place of all that was stored of it, but for the places of its entries in the
 * graph.
 */
export function replaceLibrary(library: LibraryRow, entries: EntryRow[]): void {
  runTransaction(() => {
    for (const table of ['library_entries', 'library_neighbours', 'library_files'])
      queryRun(`DELETE FROM ${table} WHERE library_id = ?`, [library.id]);
    queryRun(
      `INSERT OR REPLACE INTO libraries (id, name, description, path, schema_json, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
      [
        library.id,
        library.name,
        library.description,
        library.path,
        library.schema_json,
        library.created_at,
        library.updated_at,
      ],
    );
    for (const entry of entries) upsertEntry(entry);
  });
}

/** Which of these ids entries of other libraries have. */
export const entriesElsewhere = (libraryId: string, ids: string[]): string[] =>
  queryAll<{ id: string }>(
    'SELECT id FROM library_entries WHERE library_id <> ? AND id IN (SELECT value FROM json_each(?))',
    [libraryId, JSON.stringify(ids)],
  ).map(({ id }) => id);

/** Members that are absent keep their value. */
export function changeLibraryRow(
  id: string,
  changes: Partial<Pick<LibraryRow, 'name' | 'description' | 'schema_json'>>,
): void {
  const row = getLibraryRow(id);
  if (!row) return;
  const { name, description, schema_json } = { ...row, ...changes };
  queryRun(
    'UPDATE libraries SET name = ?, description = ?, schema_json = ?, updated_at = CURRENT_TIMESTAMP WHERE id = ?',
    [name, description, schema_json, id],
  );
}

/** Deletes a library with its entries and their places in the graph. */
export function deleteLibraryRows(id: string): void {
  runTransaction(() => {
    keepNameOnMap(id, getLibraryRow(id)?.name ?? '');
    for (const table of ['library_entries', 'library_graph_nodes', 'library_neighbours', 'library_files'])
      queryRun(`DELETE FROM ${table} WHERE library_id = ?`, [id]);
    queryRun('DELETE FROM libraries WHERE id = ?', [id]);
  });
}

/** In the order in which they were stored; of every library when none is named. */
export const listEntryRows = (libraryId: string | null = null): EntryRow[] =>
  queryAll('SELECT * FROM library_entries WHERE library_id = COALESCE(?, library_id) ORDER BY rowid', [
    libraryId,
  ]);

export const countEntries = (libraryId: string): number =>
  queryGet<{ count: number }>('SELECT COUNT(*) AS count FROM library_entries WHERE library_id = ?', [
    libraryId,
  ])!.count;

/** The newest first. */
export const pageOfEntries = (libraryId: string, limit: number, offset: number): EntryRow[] =>
  queryAll(`SELECT * FROM library_entries WHERE library_id = ? ${NEWEST_FIRST} LIMIT ? OFFSET ?`, [
    libraryId,
    limit,
    offset,
  ]);

export const getEntryRow = (libraryId: string, id: string): EntryRow | null =>
  queryGet('SELECT * FROM library_entries WHERE library_id = ? AND id = ?', [libraryId, id]);

/** The entries whose file has this name, in whatever folder. */
export const findEntriesOfFile = (libraryId: string, name: string): EntryRow[] =>
  queryAll(
    `SELECT * FROM library_entries
     WHERE library_id = ? AND substr(replace(source_path, '\\', '/'), -length(?) - 1) = '/' || ? ORDER BY rowid`,
    [libraryId, name, name],
  );

interface EntrySearch {
  /** By default all libraries. */
  libraryId?: string | null;
  limit: number;
  /** The latest changed first; otherwise in the order in which they were stored. */
  newestFirst?: boolean;
}

/** Entries in whose summary, metadata or path a text stands. */
export function findEntryRows(
  text: string,
  { libraryId = null, limit, newestFirst = false }: EntrySearch,
): EntryRow[] {
  if (text.length > LONGEST_PATTERN) return [];
  const [holds, ...patterns] = holdsText(['content_summary', 'metadata_json', 'source_path'], text);
  return queryAll(
    `SELECT * FROM library_entries
     WHERE library_id = COALESCE(?, library_id)
       AND ${holds}
     ${newestFirst ? LATEST_CHANGED_FIRST : 'ORDER BY rowid'} LIMIT ?`,
    [libraryId, ...patterns, limit],
  );
}

const FILTERED_COLUMNS = ['source_path', 'content_summary', 'batch_id'] as const;

/** Entries whose columns contain the given texts, the latest changed first. */
export function filterEntryRows(
  libraryId: string,
  filters: Partial<Record<(typeof FILTERED_COLUMNS)[number], string>>,
  limit: number,
): EntryRow[] {
  const conditions = FILTERED_COLUMNS.flatMap(column => {
    const text = filters[column];
    return text ? [holdsText([column], text)] : [];
  });
  return queryAll(
    `SELECT * FROM library_entries WHERE library_id = ? ${conditions.map(([holds]) => `AND ${holds}`).join(' ')}
     ${LATEST_CHANGED_FIRST} LIMIT ?`,
    [libraryId, ...conditions.flatMap(([, ...patterns]) => patterns), limit],
  );
}

/** Stores an entry; one that is there keeps its library, file and time of creation. */
export function upsertEntry(entry: EntryRow): void {
  queryRun(
    `INSERT INTO library_entries (id, library_id, source_path, extracted_path, content_summary, metadata_json,
       batch_id, created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (id) DO UPDATE SET extracted_path = excluded.extracted_path,
       content_summary = excluded.content_summary, metadata_json = excluded.metadata_json,
       batch_id = excluded.batch_id, updated_at = excluded.updated_at`,
    [
      entry.id,
      entry.library_id,
      entry.source_path,
      entry.extracted_path,
      entry.content_summary,
      entry.metadata_json ?? '{}',
      entry.batch_id,
      entry.created_at,
      entry.updated_at,
    ],
  );
}

export function deleteEntryRow(libraryId: string, id: string): void {
  runTransaction(() => {
    queryRun('DELETE FROM library_entries WHERE library_id = ? AND id = ?', [libraryId, id]);
    queryRun('DELETE FROM library_neighbours WHERE library_id = ? AND ? IN (entry_id, neighbour_id)', [
      libraryId,
      id,
    ]);
  });
}

export const listPositions = (libraryId: string): NodePosition[] =>
  queryAll('SELECT entry_id AS id, x, y FROM library_graph_nodes WHERE library_id = ?', [libraryId]);

/** Puts these places in the graph in place of all that there were; of two for one entry, the later counts. */
export function replacePositions(libraryId: string, positions: NodePosition[]): void {
  runTransaction(() => {
    queryRun('DELETE FROM library_graph_nodes WHERE library_id = ?', [libraryId]);
    for (const { id, x, y } of positions) {
      queryRun(
        'INSERT OR REPLACE INTO library_graph_nodes (library_id, entry_id, x, y) VALUES (?, ?, ?, ?)',
        [libraryId, id, x, y],
      );
    }
  });
}

/** Which entries are near to which in what they say. */
export const listNeighbours = (libraryId: string): { source: string; target: string }[] =>
  queryAll(
    'SELECT entry_id AS source, neighbour_id AS target FROM library_neighbours WHERE library_id = ? ORDER BY entry_id',
    [libraryId],
  );

/** Keeps the neighbours of some entries in place of those that they had. */
export function replaceNeighbours(libraryId: string, neighbours: Map<string, string[]>): void {
  runTransaction(() => {
    for (const [id, ids] of neighbours) {
      queryRun('DELETE FROM library_neighbours WHERE library_id = ? AND entry_id = ?', [libraryId, id]);
      for (const neighbour of ids) {
        queryRun(
          'INSERT OR IGNORE INTO library_neighbours (library_id, entry_id, neighbour_id) VALUES (?, ?, ?)',
          [libraryId, id, neighbour],
        );
      }
    }
  });
}
