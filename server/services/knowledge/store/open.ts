/*
 * Prepares the one file that holds chunks, memories, their vectors and the word index. The first
 * bytes are checked before SQLite sees the file; then the connection is set up, missing tables and
 * triggers are created and old data is migrated. If the file proves damaged at either point, it is
 * set aside and a fresh one takes over its readable memories.
 */
import Database from 'better-sqlite3';
import { load as loadVectorSearch } from 'sqlite-vec';
import { migrate } from './migrate.ts';
import { DIM } from './records.ts';
import { beginsSoundly, isDamage, setAside, takeOverMemories } from './renew.ts';

/** Opens the file of all vectors and brings it up to date. A damaged one gives way to a new one. */
export function openVectorStore(file: string): Database.Database {
  // A file that doesn't exist yet passes this check and is created by `open`.
  if (!beginsSoundly(file)) return renewVectorStore(file);
  try {
    return open(file);
  } catch (error) {
    // Other errors, such as a lock or a full disk, say nothing against the file, so it must not be
    // replaced because of them.
    if (!isDamage(error)) throw error;
    return renewVectorStore(file);
  }
}

/** Nobody may have the file open. */
export function renewVectorStore(file: string): Database.Database {
  // The order is fixed: moving the old file frees the path, and the new one needs its tables
  // before memories can be copied in.
  const damaged = setAside(file);
  const db = open(file);
  takeOverMemories(db, damaged);
  return db;
}

function open(file: string): Database.Database {
  const db = new Database(file);
  try {
    // Extensions belong to a connection, so this comes before any statement that touches a vec0
    // table.
    loadVectorSearch(db);
    db.pragma('journal_mode = WAL');
    db.pragma('busy_timeout = 3000');
    // What is deleted can't be read in the file any more.
    db.pragma('secure_delete = ON');
    // Immediate takes the write lock before the first read, so that another process can't write
    // between counting the chunks and rebuilding the index.
    db.transaction(() => {
      createTables(db);
      keepWordIndex(db);
    }).immediate();
    migrate(db);
    return db;
  } catch (error) {
    // `renewVectorStore` may rename the file next, and Windows refuses that while a handle is
    // open.
    db.close();
    throw error;
  }
}

/**
 * Vectors and index entries refer to the implicit rowid. VACUUM may renumber such rowids, so it
 * would break these links.
 */
function createTables(db: Database.Database): void {
  db.exec(`CREATE TABLE IF NOT EXISTS chunks (
    id TEXT,
    library_id TEXT NOT NULL,
    entry_id TEXT NOT NULL,
    text TEXT,
    source_path TEXT,
    media_type TEXT,
    channel TEXT,
    created_at TEXT,
    indexed_at TEXT,
    embed_version TEXT
  )`);
  db.exec('CREATE INDEX IF NOT EXISTS idx_chunks_entry ON chunks (entry_id)');
  db.exec('CREATE INDEX IF NOT EXISTS idx_chunks_lib ON chunks (library_id)');
  createChunkVectorTables(db);
  db.exec(`CREATE TABLE IF NOT EXISTS memories (
    id TEXT,
    agent_id TEXT NOT NULL,
    content TEXT,
    scope TEXT,
    categories_str TEXT,
    metadata_str TEXT,
    importance REAL,
    created_at TEXT,
    last_accessed TEXT,
    source TEXT,
    private INTEGER DEFAULT 0,
    embed_version TEXT
  )`);
  db.exec('CREATE INDEX IF NOT EXISTS idx_mem_agent ON memories (agent_id)');
  // `agent_id` stands in the vector table so that the search filters while it looks for
  // neighbours, and other agents' memories take no places.
  db.exec(`CREATE VIRTUAL TABLE IF NOT EXISTS memories_vec_v2 USING vec0(
    embedding float[${DIM}] distance_metric=l2,
    agent_id text
  )`);
}

/**
 * Cosine distance is 1 minus the cosine, which is why `searchChunks` subtracts it from 1 for the
 * score.
 */
export function createChunkVectorTables(db: Database.Database): void {
  for (const table of ['chunks_vec_text', 'chunks_vec_img']) {
    db.exec(`CREATE VIRTUAL TABLE IF NOT EXISTS ${table} USING vec0(
      embedding float[${DIM}] distance_metric=cosine,
      library_id text
    )`);
  }
}

/** The index of all words. Without it, searches by word read every chunk. */
function keepWordIndex(db: Database.Database): void {
  // If the trigram index can't be created, the store still opens, and `containing` falls back to
  // LIKE.
  try {
    db.exec(`CREATE VIRTUAL TABLE IF NOT EXISTS chunks_fts
      USING fts5(text, content='chunks', content_rowid='rowid', tokenize='trigram')`);
    // The index keeps no copy of the texts, so removing an entry needs the old text exactly as it
    // was indexed.
    const remove = `INSERT INTO chunks_fts (chunks_fts, rowid, text) VALUES ('delete', old.rowid, old.text);`;
    const add = 'INSERT INTO chunks_fts (rowid, text) VALUES (new.rowid, new.text);';
    db.exec(`CREATE TRIGGER IF NOT EXISTS chunks_fts_ai AFTER INSERT ON chunks BEGIN ${add} END`);
    db.exec(`CREATE TRIGGER IF NOT EXISTS chunks_fts_ad AFTER DELETE ON chunks BEGIN ${remove} END`);
    db.exec(
      `CREATE TRIGGER IF NOT EXISTS chunks_fts_au AFTER UPDATE OF rowid ON chunks BEGIN ${remove} ${add} END`,
    );
    // Deleting a chunk that the index lacks would damage the index. The index itself can't be asked: it counts chunks.
    const count = (table: string) => db.prepare(`SELECT count(*) FROM ${table}`).pluck().get();
    // The docsize table has one row for each indexed chunk. A file with 1200 chunks and a new,
    // empty index gives 0 against 1200 and is rebuilt.
    if (count('chunks_fts_docsize') !== count('chunks')) {
      db.exec(`INSERT INTO chunks_fts (chunks_fts) VALUES ('rebuild')`);
    }
  } catch (error) {
    console.warn('[VectorStore] FTS5 trigram 不可用，关键词检索回退 LIKE:', (error as Error).message);
  }
}

/**
 * Asks the schema rather than the index, so it works even where FTS5 is lacking.
 */
export function hasWordIndex(db: Database.Database): boolean {
  return db.prepare(`SELECT 1 FROM sqlite_master WHERE name = 'chunks_fts'`).get() !== undefined;
}
