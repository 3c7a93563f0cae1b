import type { Database } from 'better-sqlite3';
import { addColumns } from './columns.ts';

/** Triggers that wake agents. */
export function createHookTables(db: Database): void {
  db.exec(`CREATE TABLE IF NOT EXISTS hooks (
    id TEXT PRIMARY KEY,
    agent_id TEXT NOT NULL,
    description TEXT NOT NULL,
    type TEXT NOT NULL,
    config_json TEXT NOT NULL,
    instruction TEXT NOT NULL,
    enabled INTEGER DEFAULT 1,
    fire_count INTEGER DEFAULT 0,
    last_fired_at DATETIME,
    consecutive_failures INTEGER DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    origin TEXT DEFAULT 'manual',
    delivery_mode TEXT NOT NULL DEFAULT 'intra',
    waiting_event_json TEXT
  )`);
  db.exec('CREATE INDEX IF NOT EXISTS idx_hooks_agent ON hooks (agent_id)');
  db.exec('CREATE INDEX IF NOT EXISTS idx_hooks_enabled_type ON hooks (enabled, type)');
  addColumns(
    db,
    'hooks',
    `origin TEXT DEFAULT 'manual'`,
    `delivery_mode TEXT NOT NULL DEFAULT 'intra'`,
    'waiting_event_json TEXT',
  );

  db.exec(`CREATE TABLE IF NOT EXISTS hook_fires (
    id TEXT PRIMARY KEY,
    hook_id TEXT NOT NULL,
    fired_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    status TEXT DEFAULT 'sent',
    note TEXT,
    task_id TEXT,
    node_id TEXT,
    event_json TEXT,
    knowledge_json TEXT,
    retry_of TEXT
  )`);
  db.exec('CREATE INDEX IF NOT EXISTS idx_hook_fires_hook ON hook_fires (hook_id, fired_at)');
  addColumns(db, 'hook_fires', 'node_id TEXT', 'event_json TEXT', 'knowledge_json TEXT', 'retry_of TEXT');
  db.exec(`CREATE UNIQUE INDEX IF NOT EXISTS idx_hook_fires_retry_of
    ON hook_fires (retry_of) WHERE retry_of IS NOT NULL`);
}
