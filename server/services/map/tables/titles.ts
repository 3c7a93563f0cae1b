import { valuesOf } from '../../../models/mapTables/findRows.ts';
import { rowTitle, titleField } from '../../../shared/rules/tables/rowTitles.ts';
import { requireTable } from './rows.ts';

/** What every row of a table is called, by its id: whoever links to one chooses among all. */
export function listTitles(tableId: string): Record<string, string> {
  const field = titleField(requireTable(tableId));
  const rows = valuesOf(tableId, field?.id ?? '');
  return Object.fromEntries(rows.map(row => [row.id, rowTitle(row, row.value)]));
}
