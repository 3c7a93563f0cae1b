import type { Database } from 'better-sqlite3';
import { vectorTable, vectorWriter } from './chunks.ts';
import { setMemoryVector } from './memories.ts';
import { createChunkVectorTables } from './open.ts';
import { type Channel, DIM, EMBED_VERSION, type HealTriage, type TextToEmbed } from './records.ts';
import { vectorOf } from './search.ts';

/** Texts that were cut off wrongly all got one and the same vector, which is known by its length. */
const POISON_NORM = 5.7652;
const POISON_NORM_WINDOW = 0.02;
const POISON_SCAN_CAP = 5000;
/** The share of unused row ids from which on the vector tables are worth writing anew. */
const GAP_THRESHOLD = 0.4;

function isPoisonVector(vector: Float32Array): boolean {
  const norm = Math.hypot(...vector.subarray(0, DIM));
  return norm >= POISON_NORM - POISON_NORM_WINDOW && norm <= POISON_NORM + POISON_NORM_WINDOW;
}

/** The documents and files with a vector that stands for no text. */
export function chunkEntriesWithPoisonNorm(db: Database): Set<string> {
  const rows = db
    .prepare(
      `SELECT chunks.entry_id, stored.embedding
       FROM chunks JOIN chunks_vec_text AS stored ON stored.rowid = chunks.rowid
       WHERE chunks.embed_version = ? LIMIT ?`,
    )
    .iterate(EMBED_VERSION, POISON_SCAN_CAP) as IterableIterator<{ entry_id: string; embedding: Buffer }>;
  const poisoned = new Set<string>();
  for (const { entry_id, embedding } of rows) {
    if (isPoisonVector(vectorOf(embedding))) poisoned.add(entry_id);
  }
  return poisoned;
}

/** Sorts the chunks of a document or file by what brings them up to date. */
export function triageEntryForHeal(db: Database, entryId: string, isPoisoned = false): HealTriage {
  const rows = db
    .prepare(
      `SELECT rowid, id, text, channel, embed_version,
         CASE WHEN channel = 'image' THEN EXISTS (SELECT 1 FROM chunks_vec_img AS v WHERE v.rowid = chunks.rowid)
           ELSE EXISTS (SELECT 1 FROM chunks_vec_text AS v WHERE v.rowid = chunks.rowid) END AS has_vector
       FROM chunks WHERE entry_id = ? ORDER BY rowid`,
    )
    .all(entryId) as {
    rowid: number;
    id: string | null;
    text: string | null;
    channel: string | null;
    embed_version: string | null;
    has_vector: number;
  }[];
  const triage: HealTriage = { retext: [], restamp: [], blocked: false };
  for (const { rowid, id, text, channel, embed_version, has_vector } of rows) {
    if (embed_version === EMBED_VERSION && has_vector && !isPoisoned) continue;
    if (channel === 'image' && has_vector) triage.restamp.push(rowid);
    else if (channel !== 'image' && text) triage.retext.push({ rowid, id, text });
    else triage.blocked = true;
  }
  return triage;
}

/** Gives a chunk its new vector, unless it is gone by now. */
export function reembedChunkText(
  db: Database,
  { rowid, id }: Pick<TextToEmbed, 'rowid' | 'id'>,
  vector: Float32Array,
): void {
  db.transaction(() => {
    const libraryId = db
      .prepare('SELECT library_id FROM chunks WHERE rowid = ? AND id IS ?')
      .pluck()
      .get(rowid, id);
    if (typeof libraryId !== 'string') return;
    db.prepare('DELETE FROM chunks_vec_text WHERE rowid = ?').run(BigInt(rowid));
    vectorWriter(db, 'text')(rowid, vector, libraryId);
    restampChunkVersion(db, [rowid]);
  })();
}

export function restampChunkVersion(db: Database, rowids: number[]): void {
  const stamp = db.prepare('UPDATE chunks SET embed_version = ? WHERE rowid = ?');
  db.transaction(() => {
    for (const rowid of rowids) stamp.run(EMBED_VERSION, rowid);
  })();
}

/** Memories whose vector is missing, of an earlier kind, or stands for no text. */
export function memoriesNeedingHeal(db: Database): TextToEmbed[] {
  const rows = db
    .prepare(
      `SELECT memories.rowid, id, content AS text, embed_version, stored.embedding
       FROM memories LEFT JOIN memories_vec_v2 AS stored ON stored.rowid = memories.rowid`,
    )
    .iterate() as IterableIterator<TextToEmbed & { embed_version: string | null; embedding: Buffer | null }>;
  const stale: TextToEmbed[] = [];
  for (const { rowid, id, text, embed_version, embedding } of rows) {
    const isCurrent = embed_version === EMBED_VERSION && embedding && !isPoisonVector(vectorOf(embedding));
    if (!isCurrent) stale.push({ rowid, id, text: text ?? '' });
  }
  return stale;
}

/** Gives a memory its new vector, unless it is gone by now. */
export function reembedMemory(
  db: Database,
  { rowid, id }: Pick<TextToEmbed, 'rowid' | 'id'>,
  vector: Float32Array,
): void {
  db.transaction(() => {
    const agentId = db
      .prepare('SELECT agent_id FROM memories WHERE rowid = ? AND id IS ?')
      .pluck()
      .get(rowid, id);
    if (typeof agentId !== 'string') return;
    setMemoryVector(db, rowid, vector, agentId);
    db.prepare('UPDATE memories SET embed_version = ? WHERE rowid = ?').run(EMBED_VERSION, rowid);
  })();
}

/**
 * Writes the vector tables of the chunks anew when many row ids are unused: these tables only grow. The chunks are
 * numbered from 1 on, and vectors without a chunk are dropped. Answers whether there was anything to do.
 */
export function compactChunksVecIfNeeded(db: Database, threshold = GAP_THRESHOLD): boolean {
  const channels: Channel[] = ['text', 'image'];
  const sizes = channels.map(
    channel =>
      db.prepare(`SELECT count(*) AS rows, max(rowid) AS highest FROM ${vectorTable(channel)}`).get() as {
        rows: number;
        highest: number | null;
      },
  );
  const count = sizes.reduce((sum, size) => sum + size.rows, 0);
  const highest = Math.max(...sizes.map(size => size.highest ?? 0));
  if (count === 0 || highest <= count) return false;
  const gaps = 1 - count / highest;
  if (gaps < threshold) return false;

  const vectors = new Map<number, { embedding: Buffer; library_id: string; channel: Channel }>();
  for (const channel of channels) {
    const rows = db
      .prepare(`SELECT rowid, embedding, library_id FROM ${vectorTable(channel)}`)
      .iterate() as IterableIterator<{ rowid: number; embedding: Buffer; library_id: string }>;
    for (const { rowid, embedding, library_id } of rows)
      vectors.set(rowid, { embedding, library_id, channel });
  }
  const rowids = db.prepare('SELECT rowid FROM chunks ORDER BY rowid').pluck().all() as number[];
  db.transaction(() => {
    db.exec('DROP TABLE chunks_vec_text; DROP TABLE chunks_vec_img');
    createChunkVectorTables(db);
    const renumber = db.prepare('UPDATE chunks SET rowid = ? WHERE rowid = ?');
    const add = { text: vectorWriter(db, 'text'), image: vectorWriter(db, 'image') };
    rowids.forEach((rowid, index) => {
      const next = index + 1;
      if (next !== rowid) renumber.run(next, rowid);
      const stored = vectors.get(rowid);
      if (stored) add[stored.channel](next, stored.embedding, stored.library_id);
    });
  })();
  const rate = (gaps * 100).toFixed(1);
  console.log(
    `[VectorStore] chunks vec 空洞压实：${rowids.length} 行 chunks 重编号（含向量 ${vectors.size} 行，原 max rowid ${highest}，间隙率 ${rate}%）`,
  );
  return true;
}
