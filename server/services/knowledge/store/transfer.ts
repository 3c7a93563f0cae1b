import { createWriteStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import Database from 'better-sqlite3';
import { load as loadVectorSearch } from 'sqlite-vec';
import { readJsonLists } from '../../../shared/readJsonLists.ts';
import { packagePath, restorePath } from '../packages/paths.ts';
import { addChunks, deleteChunksByEntry, exchangeIds, vectorTable } from './chunks.ts';
import {
  type Channel,
  type ChunkRow,
  DIM,
  EMBED_VERSION,
  PORTION,
  type TextExportRow,
  type VectorExportRow,
} from './records.ts';
import { vectorOf } from './search.ts';

// Both go through a file row by row, with time for searches in between: a library can be larger than the memory.

/** Writes the chunks of some files of a library, with their vectors, as packages carry them; answers how many. */
export const exportChunksByLibrary = (
  db: Database.Database,
  libraryId: string,
  entryIds: Set<string>,
  file: string,
): Promise<number> => exportRows(db, file, reader => packagedRows(reader, libraryId, entryIds));

/** The same for files whose vectors are missing or outdated: what was read in them need not be read again. */
export const exportTextsByLibrary = (
  db: Database.Database,
  libraryId: string,
  entryIds: Set<string>,
  file: string,
): Promise<number> => exportRows(db, file, reader => packagedTexts(reader, libraryId, entryIds));

async function exportRows(
  db: Database.Database,
  file: string,
  rowsOf: (reader: Database.Database) => Generator<TextExportRow>,
): Promise<number> {
  let count = 0;
  // A connection of its own sees the library as it is now, whatever others store meanwhile.
  const reader = new Database(db.name, { readonly: true });
  try {
    loadVectorSearch(reader);
    reader.exec('BEGIN');
    await pipeline(function* () {
      yield `{"embed_version":${JSON.stringify(EMBED_VERSION)},"rows":[`;
      for (const row of rowsOf(reader)) yield (count++ > 0 ? ',' : '') + JSON.stringify(row);
      yield ']}';
    }, createWriteStream(file));
  } finally {
    reader.close();
  }
  return count;
}

function* packagedTexts(
  db: Database.Database,
  libraryId: string,
  entryIds: Set<string>,
): Generator<TextExportRow> {
  const rows = db
    .prepare(
      `SELECT id, library_id, entry_id, text, source_path, media_type, channel, created_at
       FROM chunks WHERE library_id = ? ORDER BY rowid`,
    )
    .iterate(libraryId) as IterableIterator<TextExportRow>;
  for (const row of rows) {
    const source_path = packagePath(libraryId, row.source_path, 'raw');
    if (source_path && entryIds.has(row.entry_id)) yield { ...row, source_path };
  }
}

function* packagedRows(
  db: Database.Database,
  libraryId: string,
  entryIds: Set<string>,
): Generator<VectorExportRow> {
  const channels: Channel[] = ['text', 'image'];
  for (const channel of channels) {
    const rows = db
      .prepare(
        `SELECT id, chunks.library_id, entry_id, text, source_path, media_type, created_at, embedding
         FROM chunks JOIN ${vectorTable(channel)} AS stored ON stored.rowid = chunks.rowid
         WHERE chunks.library_id = ? ORDER BY chunks.rowid`,
      )
      .iterate(libraryId) as IterableIterator<
      Omit<VectorExportRow, 'channel' | 'vector_b64'> & { embedding: Buffer }
    >;
    for (const { embedding, created_at, ...row } of rows) {
      const source_path = packagePath(libraryId, row.source_path, 'raw');
      if (!source_path || !entryIds.has(row.entry_id)) continue;
      yield { ...row, source_path, channel, created_at, vector_b64: embedding.toString('base64') };
    }
  }
}

/**
 * Stores the chunks that a package has of some files. They wait under other ids, which the files' own are given with;
 * answers how many there are. Vectors of another kind are of no use here, but texts are.
 */
export async function importChunks(
  db: Database.Database,
  libraryId: string,
  waitingIds: Map<string, string>,
  file: string,
  hasVectors = true,
): Promise<number> {
  let version: unknown;
  let count = 0;
  let rows: ChunkRow[] = [];
  const store = () => {
    addChunks(db, rows);
    count += rows.length;
    rows = [];
  };
  for await (const found of readJsonLists(file, ['rows'], ['embed_version'])) {
    for (const { member, value } of found) {
      if (member === 'embed_version') version = value;
      else rows.push(...restoredRow(libraryId, waitingIds, value as TextExportRow, hasVectors));
    }
    // It comes first in our own packages, and may stand anywhere.
    if (hasVectors && version !== undefined && version !== EMBED_VERSION) break;
    if (rows.length >= PORTION) store();
  }
  if (hasVectors && version !== EMBED_VERSION) {
    const actual = version ?? '旧格式';
    console.warn(`[VectorStore] 导入向量版本不匹配已丢弃（期望 ${EMBED_VERSION}，实际 ${actual}）`);
    if (count > 0) for (const id of waitingIds.values()) deleteChunksByEntry(db, id);
    return 0;
  }
  store();
  return count;
}

/** Lets the chunks that wait take the place of those that their files have, which then bear the waiting ids. */
export function exchangeWaiting(db: Database.Database, waitingIds: Map<string, string>): void {
  db.transaction(() => {
    for (const [entryId, waitingId] of waitingIds) exchangeIds(db, entryId, waitingId);
  })();
}

function restoredRow(
  libraryId: string,
  waitingIds: Map<string, string>,
  { id, entry_id, text, media_type, channel, created_at, ...row }: TextExportRow,
  hasVector: boolean,
): ChunkRow[] {
  const source_path = restorePath(libraryId, row.source_path, 'raw');
  const waitingId = waitingIds.get(entry_id);
  if (!source_path || !waitingId) return [];
  const vector = hasVector ? decodeVector((row as VectorExportRow).vector_b64) : null;
  const chunk = { id, library_id: libraryId, entry_id: waitingId, text, source_path, media_type, created_at };
  return [{ ...chunk, ...(channel && { channel }), vector }];
}

function decodeVector(base64: string): Float32Array {
  const vector = vectorOf(Buffer.from(base64, 'base64'));
  if (vector.length < DIM) throw new Error(`A vector has ${vector.length} numbers in place of ${DIM}`);
  return vector.subarray(0, DIM);
}
