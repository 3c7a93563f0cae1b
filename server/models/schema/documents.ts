import type { Database } from 'better-sqlite3';

/** What the files of documents don't tell of their texts. */
export function createDocumentTables(db: Database): void {
  // Documents in which one agent alone has written, as it has left them.
  db.exec(`CREATE TABLE IF NOT EXISTS document_authors (
    doc_id TEXT PRIMARY KEY,
    agent_id TEXT NOT NULL,
    version TEXT NOT NULL
  ) WITHOUT ROWID`);
}
