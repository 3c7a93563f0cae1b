/*
 * Creates the tables for triggers, their fires, spent wakes and waiting events, and moves data of
 * older databases into them. createHookTables builds `hooks` first and calls createEvents last,
 * which reads that table. Two steps change stored rows, and each is arranged so that a later start
 * doesn't repeat it.
 */
import type { Database } from 'better-sqlite3';
import { addColumns, hasColumn } from './columns.ts';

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
    rests INTEGER NOT NULL DEFAULT 0
  )`);
  db.exec('CREATE INDEX IF NOT EXISTS idx_hooks_agent ON hooks (agent_id)');
  db.exec('CREATE INDEX IF NOT EXISTS idx_hooks_enabled_type ON hooks (enabled, type)');
  addColumns(db, 'hooks', `origin TEXT DEFAULT 'manual'`, `delivery_mode TEXT NOT NULL DEFAULT 'intra'`);
  // The check makes the UPDATE below run only when the column is new. A trigger with enabled 0 and
  // 3 failures then gets rests 1, one with 2 failures keeps 0. Run at every start, it would also
  // mark triggers switched off later.
  if (!hasColumn(db, 'hooks', 'rests')) {
    addColumns(db, 'hooks', 'rests INTEGER NOT NULL DEFAULT 0');
    // Those that have paused themselves in an earlier version, after so many failures.
    db.exec('UPDATE hooks SET rests = 1 WHERE enabled = 0 AND consecutive_failures >= 3');
  }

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
  // Allows one retry per fire; rows without retry_of aren't limited.
  db.exec(`CREATE UNIQUE INDEX IF NOT EXISTS idx_hook_fires_retry_of
    ON hook_fires (retry_of) WHERE retry_of IS NOT NULL`);
  // Of triggers that were deleted since: they count all the same.
  db.exec(
    'CREATE TABLE IF NOT EXISTS spent_wakes (agent_id TEXT NOT NULL, allowance TEXT, fired_at DATETIME)',
  );
  db.exec('CREATE INDEX IF NOT EXISTS idx_spent_wakes_agent ON spent_wakes (agent_id, fired_at)');
  createEvents(db);
}

/** What triggers have heard and their agents haven't dealt with yet. */
function createEvents(db: Database): void {
  db.exec(`CREATE TABLE IF NOT EXISTS hook_events (
    id INTEGER PRIMARY KEY,
    hook_id TEXT NOT NULL,
    subject TEXT,
    event_json TEXT NOT NULL,
    count INTEGER NOT NULL DEFAULT 1,
    triggers_json TEXT NOT NULL DEFAULT '[]',
    fire_id TEXT,
    cut_tasks_json TEXT NOT NULL DEFAULT '[]'
  )`);
  // The creation above lacks these two, so new databases get them here as well.
  addColumns(db, 'hook_events', 'failures INTEGER NOT NULL DEFAULT 0', 'ends INTEGER NOT NULL DEFAULT 0');
  // One event at most waits per trigger and subject. Once fire_id is set, the row leaves the index
  // and another can wait. Null subjects count as different from each other, so they aren't
  // limited.
  db.exec(`CREATE UNIQUE INDEX IF NOT EXISTS idx_hook_events_waiting
    ON hook_events (hook_id, subject) WHERE fire_id IS NULL`);
  db.exec(
    'CREATE INDEX IF NOT EXISTS idx_hook_events_fire ON hook_events (fire_id) WHERE fire_id IS NOT NULL',
  );
  // Where older releases keep the newest event that waits.
  if (!hasColumn(db, 'hooks', 'waiting_event_json')) return;
  // Copied events get a null subject and a count of 1.
  db.exec(`INSERT INTO hook_events (hook_id, event_json)
    SELECT id, waiting_event_json FROM hooks WHERE waiting_event_json IS NOT NULL`);
  // Emptied after the copy, because the old column stays and the next start would otherwise insert
  // the same events again.
  db.exec('UPDATE hooks SET waiting_event_json = NULL WHERE waiting_event_json IS NOT NULL');
}
