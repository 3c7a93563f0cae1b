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
}
