import { countRows, countStates } from '../../../models/mapTables/counts.ts';
import { listFields } from '../../../models/mapTables/fields.ts';
import type { TableCounts } from '../../../shared/records/tables.ts';
import { isTeamId } from '../../../shared/rules/teamId.ts';
import { requireTable } from './rows.ts';

const NO_STATE = '(空)';

/** How many rows a table has, and how many are in each state of its select fields. */
export function aggregate(tableId: string): TableCounts {
  if (isTeamId('table', tableId)) requireTable(tableId);
  const total = countRows(tableId);
  const selects = listFields(tableId)
    .filter(({ type }) => type === 'select')
    .map(({ id, name }) => {
      const counts = countStates(id);
      const rest = total - Object.values(counts).reduce((sum, count) => sum + count, 0);
      return [id, { name, counts: { ...counts, ...(rest > 0 && { [NO_STATE]: rest }) } }];
    });
  return { total, selects: Object.fromEntries(selects) };
}
