/*
 * Creates the tables that tie workflows to mini apps and record their file changes, imports,
 * generations and definitions. Existing tables are skipped, so a column added to these texts
 * doesn't reach them.
 */
import type { Database } from 'better-sqlite3';

/** Mini apps. */
export function createAppTables(db: Database): void {
  // A workflow belongs to one app at most, and an alias is unique within its app.
  db.exec(`CREATE TABLE IF NOT EXISTS app_workflows (
    app_job_id TEXT NOT NULL,
    workflow_job_id TEXT NOT NULL UNIQUE,
    alias TEXT NOT NULL,
    sort INTEGER DEFAULT 0,
    source_job_id TEXT,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    PRIMARY KEY (app_job_id, alias)
  )`);
  db.exec('CREATE INDEX IF NOT EXISTS idx_app_workflows_app ON app_workflows (app_job_id)');
  db.exec(`CREATE TABLE IF NOT EXISTS app_file_changes (
    id TEXT PRIMARY KEY,
    folder TEXT NOT NULL,
    added TEXT NOT NULL,
    replaced TEXT NOT NULL,
    is_kept INTEGER NOT NULL DEFAULT 0
  )`);
  db.exec('CREATE TABLE IF NOT EXISTS app_imports (id TEXT PRIMARY KEY)');
  db.exec(
    'CREATE TABLE IF NOT EXISTS app_generations (app_id TEXT PRIMARY KEY, generation INTEGER NOT NULL)',
  );
  // packed_id is unique only per app and kind.
  db.exec(`CREATE TABLE IF NOT EXISTS app_definitions (
    app_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    packed_id TEXT NOT NULL,
    id TEXT NOT NULL,
    revision TEXT NOT NULL,
    PRIMARY KEY (app_id, kind, packed_id)
  )`);
}
