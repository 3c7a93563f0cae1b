import type { BusinessTable, TableField } from '../../shared/records/tables.ts';
import { queryAll, queryGet } from '../db.ts';
import { cell } from './cells.ts';
import { selectRows } from './findRows.ts';

type StateCount = { state: string; count: number };

/** How many rows are in each state of a select field; those without one are not counted. */
export const countStates = (fieldId: string): Record<string, number> =>
  byState(queryAll('SELECT state, count FROM map_state_counts WHERE field_id = ?', [fieldId]));

/** In how many rows of a table a text stands, and how many of these are in each state of a field. */
export function countFound(
  table: BusinessTable,
  text: string,
): { total: number; statesOf: (fieldId: string) => Record<string, number> } {
  const [found, ...params] = selectRows(table, { text });
  const counts = queryAll<StateCount & { fieldId: string | null }>(
    `WITH found AS MATERIALIZED (SELECT row.id ${found})
      SELECT field_id AS fieldId, state, COUNT(*) AS count
        FROM found JOIN map_row_states ON row_id = found.id GROUP BY field_id, state
      UNION ALL SELECT NULL, NULL, COUNT(*) FROM found`,
    params,
  );
  return {
    total: counts.at(-1)!.count,
    statesOf: fieldId => byState(counts.filter(each => each.fieldId === fieldId)),
  };
}

const byState = (counts: StateCount[]): Record<string, number> =>
  Object.fromEntries(counts.map(({ state, count }) => [state, count]));

/** How many rows hold something in a field. */
export function countFilled({ id, table_id }: TableField): number {
  const [value, ...path] = cell(id);
  return queryGet<{ count: number }>(
    `SELECT COUNT(${value}) AS count FROM map_table_rows AS row WHERE table_id = ?`,
    [...path, table_id],
  )!.count;
}

/** How many rows are in one state, and were last changed since a moment if one is given, "YYYY-MM-DD HH:MM:SS" in UTC. */
export function countInState(fieldId: string, state: string, since = ''): number {
  return queryGet<{ count: number }>(
    'SELECT COUNT(*) AS count FROM map_row_states WHERE field_id = ? AND state = ? AND updated_at >= ?',
    [fieldId, state, since],
  )!.count;
}
