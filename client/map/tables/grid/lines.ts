import type { TableField, TableRow } from '../../../../server/shared/records/tables.ts';
import { NO_STATE } from '../../../../server/shared/rules/tables/tableStates.ts';

/** What the grid shows below each other: rows, and the heads of their groups. */
export type Line =
  { type: 'row'; id: string; row: TableRow } | { type: 'group'; id: string; value: string; count: number };

/**
 * Groups come in the order of the field's options, then what else rows hold, such as a state that was removed, then the
 * rows without a value. Empty groups aren't shown. As long as not all rows are loaded, `counts` knows how many there are.
 */
export function makeLines(
  rows: TableRow[],
  groupBy?: Pick<TableField, 'id' | 'options'>,
  counts: Record<string, number> = {},
): Line[] {
  const asLines = (some: TableRow[]): Line[] => some.map(row => ({ type: 'row', id: row.id, row }));
  if (!groupBy) return asLines(rows);
  const groups = new Map<string, TableRow[]>((groupBy.options ?? []).map(({ value }) => [value, []]));
  const rest: TableRow[] = [];
  for (const row of rows) {
    const value = row.values[groupBy.id] ?? '';
    const group = value === '' ? rest : (groups.get(String(value)) ?? []);
    if (value !== '') groups.set(String(value), group);
    group.push(row);
  }
  return [...groups, ['', rest] as const].flatMap(([value, some]) => {
    if (some.length === 0) return [];
    const count = counts[value || NO_STATE] ?? some.length;
    return [{ type: 'group', id: `group:${value}`, value, count }, ...asLines(some)];
  });
}
