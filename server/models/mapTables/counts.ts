import { queryAll, queryGet } from '../db.ts';

/** How many rows are in each state of a select field; those without one are not counted. */
export function countStates(fieldId: string): Record<string, number> {
  const counts = queryAll<{ state: string; count: number }>(
    'SELECT state, count FROM map_state_counts WHERE field_id = ?',
    [fieldId],
  );
  return Object.fromEntries(counts.map(({ state, count }) => [state, count]));
}

/** How many rows are in one state, and were last changed since a moment if one is given, "YYYY-MM-DD HH:MM:SS" in UTC. */
export function countInState(fieldId: string, state: string, since = ''): number {
  return queryGet<{ count: number }>(
    'SELECT COUNT(*) AS count FROM map_row_states WHERE field_id = ? AND state = ? AND updated_at >= ?',
    [fieldId, state, since],
  )!.count;
}
