/*
 * Keeps one row per agent: its phase, its active and pending segment, what reviews have gathered,
 * and the counter for event numbers. readState and takeSeq create the row on first use, whereas
 * updateState changes only a row that is there, so a caller makes sure of the row before updating
 * it.
 */
import { queryGet, queryRun } from '../../../models/db.ts';
import type { Phase } from './records.ts';

/** Where the conversation of an agent stands. */
export interface State {
  phase: Phase;
  active_segment_id: string | null;
  pending_segment_id: string | null;
  recovery_json: string | null;
  legacy_backfilled: number;
  legacy_archive_initialized: number;
}

/** What the reviews have gathered. Put-away tasks stay in it for good, so that it is read only where needed. */
export interface ReviewedState {
  tasks_json: string;
  durable_json: string;
}

const STATE_COLUMNS =
  'phase, active_segment_id, pending_segment_id, recovery_json, legacy_backfilled, legacy_archive_initialized';

export function readState(agentId: string): State {
  return (
    queryGet<State>(`SELECT ${STATE_COLUMNS} FROM runtime_context_state WHERE agent_id = ?`, [agentId]) ??
    queryGet<State>(
      `INSERT INTO runtime_context_state (agent_id, updated_at) VALUES (?, ?) RETURNING ${STATE_COLUMNS}`,
      [agentId, new Date().toISOString()],
    )!
  );
}

export function readReviewed(agentId: string): ReviewedState {
  return (
    queryGet<ReviewedState>('SELECT tasks_json, durable_json FROM runtime_context_state WHERE agent_id = ?', [
      agentId,
    ]) ?? { tasks_json: '[]', durable_json: '[]' }
  );
}

/**
 * The keys become column names in the SQL, so they have to come from code, and there has to be at
 * least one.
 */
export function updateState(agentId: string, changes: Partial<State & ReviewedState>): void {
  const columns = Object.keys(changes) as (keyof typeof changes)[];
  queryRun(
    `UPDATE runtime_context_state SET ${columns.map(column => `${column} = ?`).join(', ')}, updated_at = ?
      WHERE agent_id = ?`,
    [...Object.values(changes), new Date().toISOString(), agentId],
  );
}

/** The number of the agent's next event. */
export function takeSeq(agentId: string): number {
  // next_seq holds the number after the one returned: a new row stores 2 and gives 1, the next
  // call stores 3 and gives 2.
  return queryGet<{ seq: number }>(
    `INSERT INTO runtime_context_state (agent_id, next_seq, updated_at) VALUES (?, 2, ?)
      ON CONFLICT (agent_id) DO UPDATE SET next_seq = next_seq + 1, updated_at = excluded.updated_at
      RETURNING next_seq - 1 AS seq`,
    [agentId, new Date().toISOString()],
  )!.seq;
}
