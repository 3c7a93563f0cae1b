import type { Database } from 'better-sqlite3';

/** What the files of documents don't tell of their texts. */
export function createDocumentTables(db: Database): void {
  // Documents in which one agent alone has written, as it has left them.
  db.exec(`CREATE TABLE IF NOT EXISTS document_authors (
    doc_id TEXT PRIMARY KEY,
    agent_id TEXT NOT NULL,
    version TEXT NOT NULL
  ) WITHOUT ROWID`);
  // The last text that each window of the page has stored in a document: it numbers them.
  db.exec(`CREATE TABLE IF NOT EXISTS document_saves (
    doc_id TEXT NOT NULL,
    window TEXT NOT NULL,
    save INTEGER NOT NULL,
    PRIMARY KEY (doc_id, window)
  ) WITHOUT ROWID`);
}
