/*
 * Builds functions that read one field of a row, so that a caller resolves the field once and then
 * applies the result to many rows. `cellOf` gives the value with related rows as ids, and
 * `shownCell` builds on it to give their titles instead. Titles themselves are read through
 * `cellOf`, so following a relation ends after one step.
 */
import type { FieldValue, TableField } from '../../../../shared/records/tables.ts';
import { rowTitle, titleField } from '../../../../shared/rules/tables/rowTitles.ts';
import { readTeamId, teamId } from '../../../../shared/rules/tables/teamId.ts';
import { shownValues } from './rows.ts';
import { findTable, type TeamTable } from './tables.ts';
import { type VisibleRow, visibleRow } from './visible.ts';

export type Cell = (row: VisibleRow) => FieldValue | undefined;

/** What a row holds in a field, as this device names it. */
export function cellOf(table: TeamTable, { id, logicalKey, type }: TableField): Cell {
  return row => {
    // Refused values lie over the confirmed ones here, and `shownValues` does that merge.
    if (row.waiting && row.waiting.status !== 'pending') return shownValues(table, row)[id];
    const value = row.entity?.values[logicalKey!] as FieldValue | undefined;
    return type === 'relation' && value ? teamId(table.twin.id, 'row', String(value)) : value;
  };
}

/** The same as the user reads it: a related row is shown by its title. */
export function shownCell(table: TeamTable, field: TableField): Cell {
  const cell = cellOf(table, field);
  const target = field.type === 'relation' && findTable(table.twin.id, field.refTableKey ?? '');
  if (!target) return cell;
  return row => {
    const key = readTeamId('row', cell(row))?.keys.join(':');
    const related = key && visibleRow(target.view, key);
    return related ? titleOf(target, related) : undefined;
  };
}

export function titleOf(table: TeamTable, row: VisibleRow): string {
  const field = titleField(table);
  // The part behind the table's key names the row: `orders:42` gives `42`.
  return rowTitle({ id: row.key.split(':')[1]! }, field && cellOf(table, field)(row));
}
