/*
 * Reads the rows of a team table for lists, counts and titles. Each call takes the visible rows of
 * the whole table from the view and works on them in memory. Lists and counts first narrow them by
 * the search text; a list then filters, sorts, cuts out its page and describes just the rows that
 * are left.
 */
import type { TableCounts, TableRow } from '../../../../shared/records/tables.ts';
import { Refusal } from '../../../../shared/refusal.ts';
import { NO_STATE } from '../../../../shared/rules/tables/tableStates.ts';
import { teamId } from '../../../../shared/rules/tables/teamId.ts';
import { searchable } from '../../../../shared/rules/text/searchable.ts';
import { type Cell, cellOf, shownCell, titleOf } from './cells.ts';
import { byGroup, byTime, orderBy } from './order.ts';
import { describeRow } from './rows.ts';
import { requireTable, type TeamTable } from './tables.ts';
import { fieldOf } from './values.ts';
import { type VisibleRow, visibleRows } from './visible.ts';

const MAX_ROWS = 500;

export interface ListRequest {
  filters?: Record<string, unknown> | null;
  q?: string | null;
  /** A field or a time, and `:asc` behind it for the smallest first. */
  sort?: string | null;
  /** A select field: the rows come state by state. */
  group?: string | null;
  limit?: number;
  offset?: number;
}

export function listRows(tableId: string, request: ListRequest = {}): TableRow[] {
  const table = requireTable(tableId);
  const { filters, q, sort, group, limit = 200, offset = 0 } = request;
  // Defaults stand in for undefined only, so an explicit null is refused here as well.
  if (![limit, offset].every(count => Number.isInteger(count) && count >= 0)) {
    throw new Refusal(400, 'limit/offset must be non-negative integers');
  }
  const wanted = Object.entries(filters ?? {}).map(([name, value]): [Cell, unknown] => {
    const field = fieldOf(table, name);
    if (!field) throw new Refusal(400, `unknown filter field: ${name}`);
    return [cellOf(table, field), value];
  });
  // The group decides first, and the sort orders the rows within it. Without a sort the oldest
  // come first.
  const orders = [...(group ? [byGroup(table, group)] : []), sort ? orderBy(table, sort) : byTime];
  // Filters compare strictly and all must hold: null finds empty cells, but the number 5 doesn't
  // find the text `5`. Relations are compared by the full id of the row, not by its title.
  const rows = search(table, q ?? '')
    .filter(row => wanted.every(([cell, value]) => (cell(row) ?? null) === value))
    .sort((one, other) => orders[0]!(one, other) || (orders[1]?.(one, other) ?? 0));
  // A larger limit is cut without an error: offset 100 with limit 800 gives at most the rows from
  // 100 up to, but not including, 600.
  return rows.slice(offset, offset + Math.min(limit, MAX_ROWS)).map(row => describeRow(table, row));
}

export function aggregate(tableId: string, text = ''): TableCounts {
  const table = requireTable(tableId);
  const rows = search(table, text);
  const selects = table.fields
    .filter(({ type }) => type === 'select')
    .map(field => {
      // Any text may be a state, also `constructor`.
      const counts: Record<string, number> = Object.create(null);
      const cell = cellOf(table, field);
      for (const row of rows) {
        const state = String(cell(row) ?? NO_STATE);
        counts[state] = (counts[state] ?? 0) + 1;
      }
      return [field.id, { name: field.name, counts }];
    });
  // Rows that exist only as a refused creation are left out of the total but counted under their
  // states, so the states of a field can add up to more.
  return { total: rows.filter(({ entity }) => entity).length, selects: Object.fromEntries(selects) };
}

export function listTitles(tableId: string): Record<string, string> {
  const table = requireTable(tableId);
  const rows = visibleRows(table.view, table.definition.key).sort(byTime);
  return Object.fromEntries(rows.map(row => [teamId(table.twin.id, 'row', row.key), titleOf(table, row)]));
}

/** The rows in which a text stands, as the user reads them. */
function search(table: TeamTable, text: string): VisibleRow[] {
  const rows = visibleRows(table.view, table.definition.key);
  if (!text) return rows;
  // Both sides go through `searchable`, so the text and the cells are compared in the same form.
  const wanted = searchable(text);
  const cells = table.fields.map(field => shownCell(table, field));
  return rows.filter(row => cells.some(cell => searchable(textOf(cell(row))).includes(wanted)));
}

const textOf = (value: unknown): string =>
  typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '');
