import type { Database } from 'better-sqlite3';
import { noteDeletion } from './forgetWords.ts';
import {
  type Channel,
  type ChunkRow,
  EMBED_VERSION,
  type EntryState,
  KB_LIBRARY_ID,
  PORTION,
} from './records.ts';

/** No limit, as SQLite knows it. */
const ALL = -1;

export const vectorTable = (channel: Channel | string | null | undefined): string =>
  channel === 'image' ? 'chunks_vec_img' : 'chunks_vec_text';

/** Stores all of the chunks or none. */
export function addChunks(db: Database, rows: ChunkRow[]): void {
  db.transaction(() => insertChunks(db, rows))();
}

/** Puts these chunks in the place of all that the document or file had, in one step. */
export function replaceChunks(db: Database, entryId: string, rows: ChunkRow[]): void {
  db.transaction(() => {
    removeChunks(db, 'entry_id = ?', [entryId], ALL);
    insertChunks(db, rows);
  })();
}

function insertChunks(db: Database, rows: ChunkRow[]): void {
  const now = new Date().toISOString();
  const addRow = db.prepare(`INSERT INTO chunks
    (id, library_id, entry_id, text, source_path, media_type, channel, created_at, indexed_at, embed_version)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`);
  const addVector = { text: vectorWriter(db, 'text'), image: vectorWriter(db, 'image') };
  for (const row of rows) {
    const { media_type = '', source_path = '', created_at = now, indexed_at = now } = row;
    const channel = row.channel ?? (media_type === 'image' ? 'image' : 'text');
    const { lastInsertRowid } = addRow.run(
      row.id,
      row.library_id,
      row.entry_id,
      row.text,
      source_path,
      media_type,
      channel,
      created_at,
      indexed_at,
      EMBED_VERSION,
    );
    if (row.vector) addVector[channel](lastInsertRowid, row.vector, row.library_id);
  }
}

/** The vector tables take no row id but a BigInt. */
export function vectorWriter(db: Database, channel: Channel) {
  const add = db.prepare(
    `INSERT INTO ${vectorTable(channel)} (rowid, embedding, library_id) VALUES (?, ?, ?)`,
  );
  return (rowid: number | bigint, vector: Float32Array | Buffer, libraryId: string) =>
    add.run(BigInt(rowid), vector, libraryId);
}

/**
 * Puts chunks in the place of all that a file had, in one step: those that were stored under another id before, and then
 * `rows`. Answers whether old ones may be left; they are then found under the other id.
 */
export function exchangeChunks(db: Database, entryId: string, otherId: string, rows: ChunkRow[]): boolean {
  return db.transaction(() => {
    const deleted = removeChunks(db, 'entry_id = ?', [entryId], PORTION);
    exchangeIds(db, entryId, otherId);
    insertChunks(db, rows);
    return deleted === PORTION;
  })();
}

export function exchangeIds(db: Database, entryId: string, otherId: string): void {
  db.prepare(
    `UPDATE chunks SET entry_id = CASE entry_id WHEN @entryId THEN @otherId ELSE @entryId END
     WHERE entry_id IN (@entryId, @otherId)`,
  ).run({ entryId, otherId });
}

// Each answers how many chunks it has deleted: as many as it may when there can be more.

export function deleteChunksByEntry(db: Database, entryId: string, limit = ALL): number {
  return deleteChunks(db, 'entry_id = ?', [entryId], limit);
}

export function deleteChunksByLibrary(db: Database, libraryId: string, limit = ALL): number {
  return deleteChunks(db, 'library_id = ?', [libraryId], limit);
}

/** Deletes the chunks of files that are gone. */
export function deleteOrphanChunks(db: Database, entryIds: string[], limit = ALL): number {
  const condition = 'library_id <> ? AND entry_id NOT IN (SELECT value FROM json_each(?))';
  return deleteChunks(db, condition, [KB_LIBRARY_ID, JSON.stringify(entryIds)], limit);
}

/** Deletes the chunks of documents that are gone. */
export function deleteOrphanKbChunks(db: Database, documentIds: string[], limit = ALL): number {
  return deleteOtherChunks(db, KB_LIBRARY_ID, documentIds, limit);
}

/** Deletes the chunks of a library that belong to none of these files. */
export function deleteOtherChunks(db: Database, libraryId: string, entryIds: string[], limit = ALL): number {
  const condition = 'library_id = ? AND entry_id NOT IN (SELECT value FROM json_each(?))';
  return deleteChunks(db, condition, [libraryId, JSON.stringify(entryIds)], limit);
}

function deleteChunks(db: Database, condition: string, values: string[], limit: number): number {
  return db.transaction(() => {
    const count = removeChunks(db, condition, values, limit);
    if (count > 0) noteDeletion(db);
    return count;
  })();
}

function removeChunks(db: Database, condition: string, values: string[], limit: number): number {
  return db.transaction(() => {
    const rowids = db
      .prepare(`SELECT rowid FROM chunks WHERE ${condition} LIMIT ?`)
      .pluck()
      .all(...values, limit) as number[];
    const statements = ['chunks_vec_text', 'chunks_vec_img', 'chunks'].map(table =>
      db.prepare(`DELETE FROM ${table} WHERE rowid = ?`),
    );
    for (const rowid of rowids) for (const statement of statements) statement.run(BigInt(rowid));
    return rowids.length;
  })();
}

export function updateSourcePath(db: Database, entryId: string, sourcePath: string): void {
  db.prepare('UPDATE chunks SET source_path = ? WHERE entry_id = ?').run(sourcePath, entryId);
}

/** After a folder was renamed. */
export function updateSourcePathPrefix(
  db: Database,
  libraryId: string,
  oldPrefix: string,
  newPrefix: string,
): void {
  // SQLite counts code points, as it does in its own functions.
  db.prepare(
    `UPDATE chunks SET source_path = @new || substr(source_path, length(@old) + 1)
     WHERE library_id = @library AND substr(source_path, 1, length(@old)) = @old`,
  ).run({ library: libraryId, old: oldPrefix, new: newPrefix });
}

export function countByLibrary(db: Database, libraryId: string): number {
  return db.prepare('SELECT count(*) FROM chunks WHERE library_id = ?').pluck().get(libraryId) as number;
}

/** Documents and files in whose text some bytes meant no character. */
export function unreadableEntries(db: Database, libraryId: string): string[] {
  const sql = 'SELECT DISTINCT entry_id FROM chunks WHERE library_id = ? AND instr(text, char(0xfffd))';
  return db.prepare(sql).pluck().all(libraryId) as string[];
}

/** What is stored of each document or file that has chunks, by its id; of one library, or of all. */
export function entryStates(db: Database, libraryId: string | null = null): Map<string, EntryState> {
  const rows = db
    .prepare(
      `SELECT entry_id, channel, embed_version, indexed_at,
         rowid IN (SELECT rowid FROM chunks_vec_text) AS has_text_vector,
         rowid IN (SELECT rowid FROM chunks_vec_img) AS has_image_vector
       FROM chunks WHERE @library IS NULL OR library_id = @library`,
    )
    .iterate({ library: libraryId }) as IterableIterator<{
    entry_id: string;
    channel: string | null;
    embed_version: string | null;
    indexed_at: string | null;
    has_text_vector: number;
    has_image_vector: number;
  }>;
  const states = new Map<string, EntryState>();
  for (const row of rows) {
    const state = states.get(row.entry_id) ?? { chunks: 0, stale: 0, holes: 0, indexedAt: null };
    const hasVector = row.channel === 'image' ? row.has_image_vector : row.has_text_vector;
    state.chunks++;
    if (row.embed_version !== EMBED_VERSION) state.stale++;
    if (!hasVector) state.holes++;
    if (row.indexed_at && row.indexed_at > (state.indexedAt ?? '')) state.indexedAt = row.indexed_at;
    states.set(row.entry_id, state);
  }
  return states;
}
