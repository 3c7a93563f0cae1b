/*
 * Reshapes older files each time the store is opened: adds missing columns, moves vectors into the
 * current tables and fills in channels and scopes. Each step first looks whether it is needed or
 * touches only rows not yet converted, so repeating it does no harm. The tables that receive the
 * vectors must exist already, which `open` sees to by creating them beforehand.
 */
import type { Database } from 'better-sqlite3';

/** Brings a file of an earlier release up to date; on a current one nothing changes. */
export function migrate(db: Database): void {
  // The columns come first, as `nameChannels` writes to `channel`.
  addColumn(db, 'chunks', 'embed_version');
  addColumn(db, 'chunks', 'channel');
  addColumn(db, 'memories', 'embed_version');
  if (hasTable(db, 'memories_vec')) moveMemoryVectors(db);
  // The order matters: if both tables hold a vector for the same picture, the one from
  // `chunks_vec_v2` replaces the other.
  for (const table of ['chunks_vec', 'chunks_vec_v2']) {
    if (hasTable(db, table)) keepPictureVectors(db, table);
  }
  nameChannels(db);
  nestMemoryScopes(db);
}

/** `column` is of type TEXT. */
function addColumn(db: Database, table: string, column: string): void {
  // SQLite has no "if not exists" for columns, and adding one twice is an error. Names can't be
  // bound in ALTER TABLE, so they go into the statement as text and must be constants.
  const exists = db.prepare('SELECT 1 FROM pragma_table_info(?) WHERE name = ?').get(table, column);
  if (!exists) db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} TEXT`);
}

function hasTable(db: Database, name: string): boolean {
  return db.prepare('SELECT 1 FROM sqlite_master WHERE name = ?').get(name) !== undefined;
}

/** The first memory vectors didn't know their agent. */
function moveMemoryVectors(db: Database): void {
  // Vectors whose memory is gone drop out in the join and vanish with the old table.
  const rows = db
    .prepare(
      `SELECT old.rowid, old.embedding, memories.agent_id
       FROM memories_vec AS old JOIN memories ON memories.rowid = old.rowid`,
    )
    .all() as { rowid: number; embedding: Buffer; agent_id: string }[];
  const remove = db.prepare('DELETE FROM memories_vec_v2 WHERE rowid = ?');
  const add = db.prepare('INSERT INTO memories_vec_v2 (rowid, embedding, agent_id) VALUES (?, ?, ?)');
  // Copying and dropping succeed or fail together: after a crash the old table is still there and
  // the next start repeats the move.
  db.transaction(() => {
    for (const { rowid, embedding, agent_id } of rows) {
      remove.run(BigInt(rowid));
      add.run(BigInt(rowid), embedding, agent_id);
    }
    db.exec('DROP TABLE memories_vec');
  })();
  console.log(
    `[VectorStore] memories_vec → memories_vec_v2 迁移完成（${rows.length} 行，KNN 过滤下推已启用）`,
  );
}

/** Texts had vectors of another model, in one table with those of pictures: only the latter are still good. */
function keepPictureVectors(db: Database, table: string): void {
  // Counted before the table is dropped. Of 1000 vectors with 40 of pictures, 960 are reported as
  // dropped, including those whose chunk no longer exists. The chunks themselves keep their rows.
  const total = db.prepare(`SELECT count(*) FROM ${table}`).pluck().get() as number;
  const pictures = db
    .prepare(
      `SELECT old.rowid, old.embedding, chunks.library_id
       FROM ${table} AS old JOIN chunks ON chunks.rowid = old.rowid WHERE chunks.media_type = 'image'`,
    )
    .all() as { rowid: number; embedding: Buffer; library_id: string }[];
  const remove = db.prepare('DELETE FROM chunks_vec_img WHERE rowid = ?');
  const add = db.prepare('INSERT INTO chunks_vec_img (rowid, embedding, library_id) VALUES (?, ?, ?)');
  db.transaction(() => {
    for (const { rowid, embedding, library_id } of pictures) {
      remove.run(BigInt(rowid));
      add.run(BigInt(rowid), embedding, library_id);
    }
    db.exec(`DROP TABLE ${table}`);
  })();
  const dropped = total - pictures.length;
  console.log(
    `[VectorStore] ${table} → v3 双通道迁移：图像 ${pictures.length} 行保留，文本 ${dropped} 行向量作废待重嵌（元数据保留）`,
  );
}

/**
 * A chunk without a media type becomes text, since a comparison with NULL isn't true.
 */
function nameChannels(db: Database): void {
  const { changes } = db
    .prepare(
      `UPDATE chunks SET channel = CASE WHEN media_type = 'image' THEN 'image' ELSE 'text' END
       WHERE channel IS NULL`,
    )
    .run();
  if (changes > 0) console.log(`[VectorStore] chunks.channel 回填：${changes} 行`);
}

/** Each agent's memories lie below a path of its own. */
function nestMemoryScopes(db: Database): void {
  // For agent `a1`, `/notes` becomes `/agent/a1/notes`. The second condition keeps a later start
  // from adding the prefix again; scopes without a leading slash stay as they are.
  const { changes } = db
    .prepare(
      `UPDATE memories SET scope = '/agent/' || agent_id || scope
       WHERE scope LIKE '/%' AND scope NOT LIKE '/agent/%'`,
    )
    .run();
  if (changes > 0) console.log(`[VectorStore] 记忆 scope 自愈：${changes} 条旧记忆补嵌套前缀`);
}
