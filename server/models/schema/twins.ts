import type { Database } from 'better-sqlite3';
import { MEMBER } from '../twins/factMembers.ts';
import { addColumns } from './columns.ts';

/** Team twins. */
export function createTwinTables(db: Database): void {
  db.exec(`CREATE TABLE IF NOT EXISTS twin_local_identity (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    company_id TEXT NOT NULL,
    member_id TEXT NOT NULL,
    member_name TEXT NOT NULL,
    role TEXT NOT NULL,
    instance_id TEXT NOT NULL,
    device_token TEXT NOT NULL,
    server_url TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    customer_id TEXT,
    user_id TEXT,
    teams_json TEXT NOT NULL DEFAULT '[]'
  )`);
  addColumns(
    db,
    'twin_local_identity',
    'customer_id TEXT',
    'user_id TEXT',
    `teams_json TEXT NOT NULL DEFAULT '[]'`,
  );

  db.exec(`CREATE TABLE IF NOT EXISTS twin_replicas (
    twin_id TEXT PRIMARY KEY,
    company_id TEXT NOT NULL,
    name TEXT NOT NULL,
    shell_id TEXT NOT NULL,
    active_release_id TEXT,
    shell_json TEXT,
    projection_json TEXT NOT NULL,
    cursor INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    customer_id TEXT,
    access_state TEXT NOT NULL DEFAULT 'active',
    audience_json TEXT
  )`);
  addColumns(
    db,
    'twin_replicas',
    'customer_id TEXT',
    `access_state TEXT NOT NULL DEFAULT 'active'`,
    'audience_json TEXT',
  );

  db.exec(`CREATE TABLE IF NOT EXISTS twin_confirmed_facts (
    twin_id TEXT NOT NULL,
    fact_id TEXT NOT NULL,
    seq INTEGER NOT NULL,
    fact_json TEXT NOT NULL,
    PRIMARY KEY (twin_id, fact_id),
    UNIQUE (twin_id, seq)
  )`);
  db.exec('CREATE INDEX IF NOT EXISTS idx_twin_confirmed_pull ON twin_confirmed_facts (twin_id, seq)');

  db.exec(`CREATE TABLE IF NOT EXISTS twin_outbox (
    twin_id TEXT NOT NULL,
    fact_id TEXT NOT NULL,
    fact_json TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending',
    error_code TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    late_fields TEXT,
    is_forbidden INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (twin_id, fact_id)
  )`);
  addColumns(db, 'twin_outbox', 'late_fields TEXT', 'is_forbidden INTEGER NOT NULL DEFAULT 0');
  db.exec('CREATE INDEX IF NOT EXISTS idx_twin_outbox_status ON twin_outbox (twin_id, status, created_at)');
  db.exec(`CREATE INDEX IF NOT EXISTS idx_twin_outbox_member ON twin_outbox (twin_id, ${MEMBER}, status)`);

  // Rows at which work was asked for at once.
  db.exec(`CREATE TABLE IF NOT EXISTS twin_batches (
    id TEXT PRIMARY KEY,
    twin_id TEXT NOT NULL,
    rows_json TEXT NOT NULL,
    is_told INTEGER NOT NULL DEFAULT 0
  )`);

  db.exec(`CREATE TABLE IF NOT EXISTS twin_capability_bindings (
    twin_id TEXT NOT NULL,
    capability_key TEXT NOT NULL,
    item_type TEXT NOT NULL,
    item_id TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    PRIMARY KEY (twin_id, capability_key)
  )`);
}
