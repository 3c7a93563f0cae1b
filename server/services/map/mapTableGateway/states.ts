/*
 * Answers with the number of rows in a state and a page of those rows, oldest first, for own
 * tables and team tables alike. `scope` chooses the source; the count covers the whole table,
 * while `limit` cuts just the rows.
 */
import { countInState } from '../../../models/mapTables/counts.ts';
import { rowsInState } from '../../../models/mapTables/findRows.ts';
import type { BusinessTable, TableField, TableRow } from '../../../shared/records/tables.ts';
import * as team from './team/index.ts';

/** How many rows of a table are in a state, and the oldest of them. */
export function findInState(
  table: BusinessTable,
  field: TableField,
  state: string,
  limit: number,
): { count: number; rows: TableRow[] } {
  if (table.scope !== 'team') {
    return {
      count: countInState(field.id, state),
      rows: rowsInState(field.id, state, { first: 'oldest', limit }),
    };
  }
  // `aggregate` has entries for select fields only, so `field` must be one.
  const { counts } = team.aggregate(table.id).selects[field.id]!;
  return {
    count: counts[state] ?? 0,
    rows: team.listRows(table.id, { filters: { [field.id]: state }, limit }),
  };
}
