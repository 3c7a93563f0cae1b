import type { Database } from 'better-sqlite3';
import { likePattern, storedForms } from '../../../shared/likePattern.ts';
import { vectorTable } from './chunks.ts';
import { hasWordIndex } from './open.ts';
import { type Channel, type ChunkHit, DIM, type EntryKeywordHit, KB_LIBRARY_ID } from './records.ts';

/** The most neighbours that the vector tables answer. */
const MAX_NEIGHBOURS = 4096;
/** Shorter texts have no entry in an index of three characters each, such as most Chinese words. */
const SHORTEST_INDEXED = 3;

const HIT_COLUMNS = `chunks.entry_id, chunks.library_id, chunks.text, chunks.source_path, chunks.media_type,
  chunks.rowid, nullif(chunks.id, '') AS chunk_id, nullif(chunks.indexed_at, '') AS indexed_at`;

interface SearchOptions {
  /** By default all libraries, but not the documents, which would take the places of files. */
  libraryId?: string | null;
  limit?: number;
  /** How many neighbours are looked at. */
  k?: number | null;
  channel?: Channel;
}

export const within = (libraryId: string | null | undefined): string =>
  `${libraryId ? '=' : '<>'} @libraryId`;

/** The chunks nearest to a vector. */
export function searchChunks(
  db: Database,
  vector: Float32Array,
  { libraryId, limit = 8, k, channel }: SearchOptions = {},
): ChunkHit[] {
  const pool = Math.min(k || Math.max(4 * limit, 32), MAX_NEIGHBOURS);
  const table = vectorTable(channel);
  const rows = db
    .prepare(
      `SELECT ${HIT_COLUMNS}, near.distance
       FROM ${table} AS near JOIN chunks ON chunks.rowid = near.rowid
       WHERE near.embedding MATCH @vector AND near.k = @pool AND near.library_id ${within(libraryId)}
       ORDER BY near.distance`,
    )
    .all({ vector, pool, libraryId: libraryId || KB_LIBRARY_ID }) as (ChunkHit & {
    distance: number | null;
  })[];
  return rows
    .slice(0, limit)
    .map(({ distance, ...hit }) => ({ ...hit, score: distance === null ? null : within01(1 - distance) }));
}

interface ScopedOptions {
  libraryId: string;
  entryIds: string | string[];
  limit?: number;
  channel?: Channel;
}

/** Compares a vector with every chunk of a few documents, which the vector tables can't be limited to. */
export function searchChunksScoped(
  db: Database,
  vector: Float32Array,
  { libraryId, entryIds, limit = 8, channel }: ScopedOptions,
): ChunkHit[] {
  const ids = idList(entryIds);
  if (!libraryId || ids.length === 0) return [];
  const rows = db
    .prepare(
      `SELECT ${HIT_COLUMNS}, stored.embedding
       FROM chunks JOIN ${vectorTable(channel)} AS stored ON stored.rowid = chunks.rowid
       WHERE chunks.library_id = ? AND chunks.entry_id IN (SELECT value FROM json_each(?))`,
    )
    .all(libraryId, JSON.stringify(ids)) as (ChunkHit & { embedding: Buffer })[];
  const order = (hit: ChunkHit) => hit.chunk_id ?? String(hit.rowid);
  return rows
    .map(({ embedding, ...hit }) => ({ ...hit, score: similarity(vector, vectorOf(embedding)) }))
    .sort((a, b) => b.score - a.score || (order(a) < order(b) ? -1 : 1))
    .slice(0, Math.max(1, limit));
}

/** The texts before and behind a chunk. */
export function getAdjacentChunkTexts(
  db: Database,
  entryId: string,
  rowid: number,
): { prev: string | null; next: string | null } {
  const text = (condition: string) =>
    (db
      .prepare(`SELECT text FROM chunks WHERE entry_id = ? AND rowid ${condition} LIMIT 1`)
      .pluck()
      .get(entryId, rowid) as string | null | undefined) || null;
  return { prev: text('< ? ORDER BY rowid DESC'), next: text('> ? ORDER BY rowid') };
}

/** The documents and files in whose chunks a text stands, each with one of these chunks. */
export function keywordSearchChunks(
  db: Database,
  query: string,
  { libraryId, limit = 20 }: Pick<SearchOptions, 'libraryId' | 'limit'> = {},
): EntryKeywordHit[] {
  if (!query) return [];
  const { from, condition, values } = containing(db, query);
  return db
    .prepare(
      `SELECT chunks.entry_id, chunks.library_id, min(chunks.text) AS text FROM ${from}
       WHERE ${condition} AND chunks.library_id ${within(libraryId)}
       GROUP BY chunks.entry_id LIMIT @limit`,
    )
    .all({ ...values, limit, libraryId: libraryId || KB_LIBRARY_ID }) as EntryKeywordHit[];
}

/** The chunks of a few documents in which a text stands. */
export function keywordSearchChunksScoped(
  db: Database,
  query: string,
  { libraryId, entryIds, limit = 20 }: Omit<ScopedOptions, 'channel'>,
): ChunkHit[] {
  const ids = idList(entryIds);
  if (!query || !libraryId || ids.length === 0) return [];
  const { from, condition, values } = containing(db, query);
  return db
    .prepare(
      `SELECT ${HIT_COLUMNS}, NULL AS score FROM ${from}
       WHERE ${condition} AND chunks.library_id = @libraryId
         AND chunks.entry_id IN (SELECT value FROM json_each(@ids))
       ORDER BY chunks.entry_id, chunks.rowid LIMIT @limit`,
    )
    .all({ ...values, libraryId, ids: JSON.stringify(ids), limit }) as ChunkHit[];
}

/** The vector of a file's first chunk, which stands for the whole file. */
export function getEntryVector(
  db: Database,
  libraryId: string,
  entryId: string,
): { vector: Float32Array; channel: Channel } | null {
  const first = db
    .prepare('SELECT rowid, channel FROM chunks WHERE library_id = ? AND entry_id = ? ORDER BY rowid LIMIT 1')
    .get(libraryId, entryId) as { rowid: number; channel: string | null } | undefined;
  if (!first) return null;
  const channel = first.channel === 'image' ? 'image' : 'text';
  const bytes = db
    .prepare(`SELECT embedding FROM ${vectorTable(channel)} WHERE rowid = ?`)
    .pluck()
    .get(BigInt(first.rowid)) as Buffer | undefined;
  return bytes ? { vector: vectorOf(bytes), channel } : null;
}

/** How chunks that contain a text are found: through the index if it can be, else by reading them. */
export function containing(db: Database, text: string) {
  const forms = storedForms(text);
  if ([...text].length >= SHORTEST_INDEXED && hasWordIndex(db)) {
    // Phrases, so that nothing in them is taken for an operator.
    const phrases = forms.map(form => `"${form.replaceAll('"', '""')}"`);
    return {
      from: 'chunks_fts JOIN chunks ON chunks.rowid = chunks_fts.rowid',
      condition: 'chunks_fts MATCH @form0',
      values: { form0: phrases.join(' OR ') },
    };
  }
  return {
    from: 'chunks',
    condition: `(${forms.map((_form, at) => `chunks.text LIKE @form${at} ESCAPE '\\'`).join(' OR ')})`,
    values: Object.fromEntries(forms.map((form, at) => [`form${at}`, likePattern(form)])),
  };
}

function idList(ids: string | string[]): string[] {
  return [...new Set([ids].flat().filter(Boolean))];
}

/** A copy: stored bytes needn't lie where four-byte numbers may. */
export function vectorOf(bytes: Buffer): Float32Array {
  const vector = new Float32Array(Math.floor(bytes.length / 4));
  new Uint8Array(vector.buffer).set(bytes.subarray(0, vector.byteLength));
  return vector;
}

/** The cosine of two vectors, from 0 to 1. */
function similarity(query: Float32Array, stored: Float32Array): number {
  let dot = 0;
  let queryNorm = 0;
  let storedNorm = 0;
  for (let i = 0; i < DIM; i++) {
    dot += query[i]! * stored[i]!;
    queryNorm += query[i]! ** 2;
    storedNorm += stored[i]! ** 2;
  }
  return queryNorm && storedNorm ? within01(dot / Math.sqrt(queryNorm * storedNorm)) : 0;
}

export const within01 = (value: number): number => Math.min(1, Math.max(0, value));
