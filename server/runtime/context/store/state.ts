/*
 * Reads and writes the one row per agent that says where its conversation stands. Reading or
 * taking a number creates the row when there is none; an update only changes a row that exists.
 */
import { queryGet, queryRun } from '../../../models/db.ts';
import type { Phase } from './records.ts';

/** Where the conversation of an agent stands. */
export interface StateRow {
  phase: Phase;
  active_segment_id: string | null;
  pending_segment_id: string | null;
  recovery_json: string | null;
  tasks_json: string;
  durable_json: string;
  legacy_backfilled: number;
  legacy_archive_initialized: number;
}

export function readState(agentId: string): StateRow {
  return (
    queryGet<StateRow>('SELECT * FROM runtime_context_state WHERE agent_id = ?', [agentId]) ??
    queryGet<StateRow>('INSERT INTO runtime_context_state (agent_id, updated_at) VALUES (?, ?) RETURNING *', [
      agentId,
      new Date().toISOString(),
    ])!
  );
}

export function updateState(agentId: string, changes: Partial<StateRow>): void {
  // Names and values are listed from the same object, so placeholders and values keep the same
  // order. The names go into the SQL as they are and must be real columns.
  const columns = Object.keys(changes) as (keyof StateRow)[];
  queryRun(
    `UPDATE runtime_context_state SET ${columns.map(column => `${column} = ?`).join(', ')}, updated_at = ?
      WHERE agent_id = ?`,
    [...Object.values(changes), new Date().toISOString(), agentId],
  );
}

/** The number of the agent's next event. */
export function takeSeq(agentId: string): number {
  // RETURNING sees the row as written: a new one holds 2 and yields 1, the next call makes it 3
  // and yields 2. One statement takes the number, so no two calls get the same.
  return queryGet<{ seq: number }>(
    `INSERT INTO runtime_context_state (agent_id, next_seq, updated_at) VALUES (?, 2, ?)
      ON CONFLICT (agent_id) DO UPDATE SET next_seq = next_seq + 1, updated_at = excluded.updated_at
      RETURNING next_seq - 1 AS seq`,
    [agentId, new Date().toISOString()],
  )!.seq;
}
