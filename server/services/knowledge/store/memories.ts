/*
 * Keeps each agent's memories in two tables that share a rowid: the row itself in `memories`, its
 * vector in `memories_vec_v2`. Adding and deleting change both tables in one transaction, so
 * neither is left with half of a memory. There are two ways to recall: by vector through the
 * nearest-neighbour table, or by words through a read of the agent's rows. Both hand their rows
 * and a scoring function to `best`, which filters by scope, sorts and cuts.
 */
import type { Database } from 'better-sqlite3';
import { searchable } from '../../../shared/rules/text/searchable.ts';
import { searchWords } from '../../../shared/rules/text/searchWords.ts';
import { EMBED_VERSION, type MemoryHit, type MemoryRow } from './records.ts';
import { within01 } from './search.ts';

const DAY_MS = 24 * 60 * 60 * 1000;
/**
 * Recency halves in this time: 1 for a memory used just now, 0.5 after 30 days, 0.25 after 60.
 */
const RECENCY_HALF_LIFE_DAYS = 30;
const MAX_NEIGHBOURS = 4096;

export function addMemory(db: Database, row: MemoryRow): void {
  db.transaction(() => {
    const { lastInsertRowid } = db
      .prepare(
        `INSERT INTO memories (id, agent_id, content, scope, categories_str, metadata_str, importance,
           created_at, last_accessed, source, private, embed_version)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(
        row.id,
        row.agent_id,
        row.content,
        row.scope,
        row.categories_str ?? '',
        row.metadata_str ?? '{}',
        row.importance ?? 0.5,
        row.created_at,
        row.last_accessed,
        row.source ?? 'chat',
        row.private ? 1 : 0,
        EMBED_VERSION,
      );
    // Without a vector the memory is found by `recallByWords` alone, since `recallMemories` starts
    // from the vector table.
    if (row.vector) setMemoryVector(db, lastInsertRowid, row.vector, row.agent_id);
  })();
}

export function setMemoryVector(
  db: Database,
  rowid: number | bigint,
  vector: Float32Array,
  agentId: string,
): void {
  // An insert with a rowid that is already there would fail, so the old vector goes first. Row ids
  // are bound as BigInt because better-sqlite3 binds plain numbers as floats, which vec0 refuses
  // as rowids.
  db.prepare('DELETE FROM memories_vec_v2 WHERE rowid = ?').run(BigInt(rowid));
  db.prepare('INSERT INTO memories_vec_v2 (rowid, embedding, agent_id) VALUES (?, ?, ?)').run(
    BigInt(rowid),
    vector,
    agentId,
  );
}

export function deleteMemories(db: Database, agentId: string): number {
  return db.transaction(() => {
    // The row ids have to be read before the memories go. The answer counts deleted memories, not
    // vectors.
    const rowids = db.prepare('SELECT rowid FROM memories WHERE agent_id = ?').pluck().all(agentId);
    const remove = db.prepare('DELETE FROM memories_vec_v2 WHERE rowid = ?');
    for (const rowid of rowids as number[]) remove.run(BigInt(rowid));
    return db.prepare('DELETE FROM memories WHERE agent_id = ?').run(agentId).changes;
  })();
}

/** An agent's memories below a scope that are near to a vector; a recent one may overtake a nearer one. */
export function recallMemories(
  db: Database,
  agentId: string,
  vector: Float32Array,
  scopePrefix: string,
  limit = 5,
  k: number | null = null,
): MemoryHit[] {
  // The scope is checked only afterwards in `best`, so far more neighbours are fetched than
  // wanted: 100 for a limit of 5, 160 for a limit of 20. A `k` of 0 or null means this default.
  const rows = db
    .prepare(
      `SELECT memories.*, near.distance
       FROM memories_vec_v2 AS near JOIN memories ON memories.rowid = near.rowid
       WHERE near.embedding MATCH ? AND near.k = ? AND near.agent_id = ?
       ORDER BY near.distance`,
    )
    .all(vector, Math.min(k || Math.max(8 * limit, 100), MAX_NEIGHBOURS), agentId) as StoredMemory[];
  return best(rows, scopePrefix, limit, relevance);
}

/** An agent's memories below a scope in which words of a query stand: those with most of them first, then the latest. */
export function recallByWords(
  db: Database,
  agentId: string,
  query: string,
  scopePrefix: string,
  limit = 5,
): MemoryHit[] {
  const words = searchWords(query);
  const rows = db.prepare('SELECT * FROM memories WHERE agent_id = ?').iterate(agentId);
  const found: (StoredMemory & { share: number })[] = [];
  for (const row of rows as Iterable<StoredMemory>) {
    const text = searchable(row.content);
    // A word also counts inside a longer one. With three of four words found, the share is 0.75; a
    // query without words finds nothing, so nothing is divided by zero.
    const count = words.filter(word => text.includes(word)).length;
    if (count > 0) found.push({ ...row, share: count / words.length });
  }
  return best(found, scopePrefix, limit, ({ share }) => share);
}

function best<Memory extends StoredMemory>(
  rows: Memory[],
  scopePrefix: string,
  limit: number,
  scoreOf: (memory: Memory, now: number) => number,
): MemoryHit[] {
  const now = Date.now();
  // A missing scope counts as empty and passes only an empty prefix. Equal scores are ordered by
  // date, the latest first.
  return rows
    .filter(({ scope }) => (scope ?? '').startsWith(scopePrefix))
    .map(memory => ({
      id: memory.id,
      content: memory.content,
      scope: memory.scope,
      created_at: memory.created_at,
      importance: memory.importance,
      score: scoreOf(memory, now),
    }))
    .sort((a, b) => b.score - a.score || Date.parse(b.created_at) - Date.parse(a.created_at))
    .slice(0, limit);
}

interface StoredMemory {
  id: string;
  content: string;
  scope: string;
  created_at: string;
  last_accessed: string | null;
  importance: number;
  distance?: number | null;
}

/**
 * Nearness weighs 0.7 and recency 0.3. At distance 1 and 30 days both are 0.5, which gives 0.5; a
 * nearer memory at distance 0.8 but 90 days old gets about 0.43 and falls behind.
 */
function relevance({ distance, last_accessed, created_at }: StoredMemory, now: number): number {
  const nearness = distance == null ? 0 : Math.min(1, 1 / (1 + distance));
  const age = Math.max(0, now - Date.parse(last_accessed || created_at));
  // A date in the future counts as now, and one that can't be parsed gives no recency instead of a
  // NaN that would upset the sorting.
  const recency = Number.isNaN(age) ? 0 : 0.5 ** (age / DAY_MS / RECENCY_HALF_LIFE_DAYS);
  return within01(0.7 * nearness + 0.3 * recency);
}
