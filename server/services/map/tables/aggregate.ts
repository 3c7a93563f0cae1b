import { countFound, countStates } from '../../../models/mapTables/counts.ts';
import { getTable } from '../../../models/mapTables/tables.ts';
import type { TableCounts } from '../../../shared/records/tables.ts';
import { NO_STATE } from '../../../shared/rules/tables/tableStates.ts';

/** How many rows a table has, or a search finds there, and how many are in each state of its select fields. */
export function aggregate(tableId: string, text = ''): TableCounts {
  const table = getTable(tableId);
  if (!table) return { total: 0, selects: {} };
  const { total, statesOf } = text
    ? countFound(table, text)
    : { total: table.row_count, statesOf: countStates };
  const selects = table.fields
    .filter(({ type }) => type === 'select')
    .map(({ id, name }) => {
      const counts = statesOf(id);
      const rest = total - Object.values(counts).reduce((sum, count) => sum + count, 0);
      return [id, { name, counts: { ...counts, ...(rest > 0 && { [NO_STATE]: rest }) } }];
    });
  return { total, selects: Object.fromEntries(selects) };
}
