/*
 * Creates three tables that hold the conversation of each agent: numbered events, segments that
 * cover a range of those numbers, and one row of state per agent. They are linked by agent_id, seq
 * and segment ids without foreign keys, so the writers have to keep them in step.
 */
import type { Database } from 'better-sqlite3';
import { addColumns } from './columns.ts';

/** What each agent remembers of its chats with the user. */
export function createConversationTables(db: Database): void {
  // Numbers are unique per agent: two agents can both have a seq 1, but a second 1 for the same
  // agent is refused.
  db.exec(`CREATE TABLE IF NOT EXISTS runtime_context_events (
    event_id TEXT PRIMARY KEY,
    agent_id TEXT NOT NULL,
    seq INTEGER NOT NULL,
    event_type TEXT NOT NULL,
    role TEXT NOT NULL,
    content TEXT,
    raw_content TEXT,
    payload_json TEXT NOT NULL,
    fidelity TEXT NOT NULL DEFAULT 'raw',
    timestamp TEXT NOT NULL,
    UNIQUE (agent_id, seq)
  )`);
  db.exec(`CREATE INDEX IF NOT EXISTS idx_runtime_context_events_agent_seq
    ON runtime_context_events (agent_id, seq)`);
  db.exec(`CREATE INDEX IF NOT EXISTS idx_runtime_context_events_agent_time
    ON runtime_context_events (agent_id, timestamp)`);

  // start_seq and end_seq refer to the seq of events; nothing here checks that those events exist
  // or that the start comes first.
  db.exec(`CREATE TABLE IF NOT EXISTS runtime_context_segments (
    segment_id TEXT PRIMARY KEY,
    agent_id TEXT NOT NULL,
    start_seq INTEGER NOT NULL,
    end_seq INTEGER NOT NULL,
    start_event_id TEXT NOT NULL,
    end_event_id TEXT NOT NULL,
    summary TEXT,
    status TEXT NOT NULL,
    created_at TEXT NOT NULL,
    UNIQUE (agent_id, start_seq, end_seq)
  )`);
  db.exec(`CREATE INDEX IF NOT EXISTS idx_runtime_context_segments_agent_range
    ON runtime_context_segments (agent_id, start_seq, end_seq)`);
  db.exec(`CREATE INDEX IF NOT EXISTS idx_runtime_context_segments_agent_end
    ON runtime_context_segments (agent_id, end_seq, segment_id)`);

  db.exec(`CREATE TABLE IF NOT EXISTS runtime_context_state (
    agent_id TEXT PRIMARY KEY,
    next_seq INTEGER NOT NULL DEFAULT 1,
    phase TEXT NOT NULL DEFAULT 'RUNNING',
    active_segment_id TEXT,
    pending_segment_id TEXT,
    recovery_json TEXT,
    tasks_json TEXT NOT NULL DEFAULT '[]',
    durable_json TEXT NOT NULL DEFAULT '[]',
    legacy_backfilled INTEGER NOT NULL DEFAULT 0,
    legacy_archive_initialized INTEGER NOT NULL DEFAULT 0,
    updated_at TEXT NOT NULL
  )`);
  // Must follow the creation; agents already stored get 0.
  addColumns(db, 'runtime_context_state', 'legacy_archive_initialized INTEGER NOT NULL DEFAULT 0');
}
