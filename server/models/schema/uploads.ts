import type { Database } from 'better-sqlite3';

/** What the user calls the files that were uploaded, as they are stored under names of our own. */
export function createUploadTable(db: Database): void {
  db.exec(`CREATE TABLE IF NOT EXISTS uploaded_files (
    path TEXT PRIMARY KEY,
    name TEXT NOT NULL
  ) WITHOUT ROWID`);
}
