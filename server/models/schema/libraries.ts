import type { Database } from 'better-sqlite3';

/** Asset libraries. */
export function createLibraryTables(db: Database): void {
  db.exec(`CREATE TABLE IF NOT EXISTS libraries (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    description TEXT,
    path TEXT NOT NULL,
    schema_json TEXT,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`);
  db.exec(`CREATE TABLE IF NOT EXISTS library_entries (
    id TEXT PRIMARY KEY,
    library_id TEXT NOT NULL,
    source_path TEXT,
    extracted_path TEXT,
    content_summary TEXT,
    metadata_json TEXT,
    batch_id TEXT,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`);
  db.exec(`CREATE TABLE IF NOT EXISTS library_graph_nodes (
    library_id TEXT NOT NULL,
    entry_id TEXT NOT NULL,
    x REAL,
    y REAL,
    PRIMARY KEY (library_id, entry_id)
  )`);
  db.exec(`CREATE TABLE IF NOT EXISTS library_neighbours (
    library_id TEXT NOT NULL,
    entry_id TEXT NOT NULL,
    neighbour_id TEXT NOT NULL,
    PRIMARY KEY (library_id, entry_id, neighbour_id)
  ) WITHOUT ROWID`);
  db.exec(`CREATE TABLE IF NOT EXISTS library_files (
    library_id TEXT NOT NULL,
    source_path TEXT NOT NULL,
    origin TEXT,
    is_left_out INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (library_id, source_path)
  ) WITHOUT ROWID`);
  nameFilesWithinData(db);
}

/** Earlier releases stored whole paths, which were wrong once the data directory had been moved. */
function nameFilesWithinData(db: Database): void {
  for (const column of ['source_path', 'extracted_path']) {
    const path = `replace(${column}, '\\', '/')`;
    const folder = `'/libraries/' || library_id || '/'`;
    db.exec(`UPDATE library_entries SET ${column} = substr(${path}, instr(${path}, ${folder}) + 1)
      WHERE instr(${path}, ${folder}) > 0`);
  }
}
