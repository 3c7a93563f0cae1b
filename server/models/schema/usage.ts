import type { Database } from 'better-sqlite3';
import { addColumns } from './columns.ts';

/** Usage of the official model channel. */
export function createUsageTables(db: Database): void {
  db.exec(`CREATE TABLE IF NOT EXISTS token_usage_attempts (
    attempt_id TEXT PRIMARY KEY,
    key_hint TEXT NOT NULL,
    billing_model TEXT NOT NULL,
    started_hour TEXT NOT NULL,
    completed_hour TEXT,
    request_input_tokens INTEGER NOT NULL DEFAULT 0,
    observed_output_tokens INTEGER NOT NULL DEFAULT 0,
    tokens_in INTEGER,
    tokens_out INTEGER,
    price_snapshot_json TEXT NOT NULL,
    usage_source TEXT,
    status TEXT NOT NULL DEFAULT 'started',
    report_id TEXT,
    error TEXT,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`);
  db.exec(`CREATE INDEX IF NOT EXISTS idx_token_attempts_report
    ON token_usage_attempts (report_id, key_hint, completed_hour)`);

  db.exec(`CREATE TABLE IF NOT EXISTS token_usage_reports (
    report_id TEXT PRIMARY KEY,
    key_hint TEXT NOT NULL,
    billing_model TEXT NOT NULL,
    window_hour TEXT NOT NULL,
    tokens_in INTEGER NOT NULL,
    tokens_out INTEGER NOT NULL,
    price_snapshot_json TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending',
    reject_reason TEXT,
    attempts INTEGER NOT NULL DEFAULT 0,
    next_retry_at TEXT,
    created_at DATETIME,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    age_on_arrival INTEGER
  )`);
  addColumns(db, 'token_usage_reports', 'age_on_arrival INTEGER');
  db.exec(`CREATE INDEX IF NOT EXISTS idx_token_reports_status
    ON token_usage_reports (status, next_retry_at, created_at)`);

  db.exec(`CREATE TABLE IF NOT EXISTS token_key_acks (
    key_id TEXT PRIMARY KEY,
    key_hint TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending',
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`);
  db.exec(`CREATE TABLE IF NOT EXISTS token_channel_state (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    snapshot_json TEXT NOT NULL,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`);
}
