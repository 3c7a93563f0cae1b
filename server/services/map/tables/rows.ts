import { runTransaction } from '../../../models/db.ts';
import { findRows } from '../../../models/mapTables/findRows.ts';
import * as rows from '../../../models/mapTables/rows.ts';
import { getTable } from '../../../models/mapTables/tables.ts';
import type { BusinessTable, RowValues, TableRow } from '../../../shared/records/tables.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { stateWarnings } from '../../../shared/rules/tables/tableStates.ts';
import { gone } from '../gone.ts';
import { announce } from './changes.ts';
import { readNewValues, readValues } from './values.ts';

type Values = Record<string, unknown>;

/** So many rows are read or changed at once. */
const MAX_ROWS = 500;

export function requireTable(id: string): BusinessTable {
  const table = getTable(id);
  if (!table) throw gone(`table not found: ${id}`);
  return table;
}

function requireRow(id: string): TableRow {
  const row = rows.getRow(id);
  if (!row) throw gone(`row not found: ${id}`);
  return row;
}

/** Every change of a row is told with the values as they were asked for. */
export function createRow(tableId: string, given: Values, actor = 'user'): string {
  const id = rows.addRow(tableId, readNewValues(requireTable(tableId), given), actor);
  announce(tableId, { action: 'row_created', rowId: id, values: given, actor });
  return id;
}

/** Changes some values of a row; answers what is unusual about the change. */
export function updateRow(id: string, given: Values, actor = 'user'): { warnings: string[] } {
  const row = requireRow(id);
  const table = requireTable(row.table_id);
  const warnings = storeValues(table, row, readValues(table, given, row.values), actor);
  announce(table.id, { action: 'row_updated', rowId: id, values: given, previous: row.values, actor });
  return { warnings };
}

export function deleteRow(id: string, actor = 'user'): void {
  const { table_id: tableId } = requireRow(id);
  rows.deleteRow(id);
  announce(tableId, { action: 'row_deleted', rowId: id, actor });
}

/** Gives several rows the same values; what isn't in the table is passed over. */
export function updateRows(tableId: string, rowIds: unknown[], given: Values, actor = 'user'): number {
  const table = requireTable(tableId);
  const values = readValues(table, given);
  if (Object.keys(values).length === 0) throw new Refusal(400, 'empty values');
  const ids = [...new Set(rowIds.filter(Boolean).map(String))].slice(0, MAX_ROWS);
  return runTransaction(() => {
    const found = ids.flatMap(id => rows.getRow(id) ?? []).filter(row => row.table_id === tableId);
    for (const row of found) {
      storeValues(table, row, values, actor);
      announce(tableId, { action: 'row_updated', rowId: row.id, values, previous: row.values, actor });
    }
    return found.length;
  });
}

/** Changes a row and makes the one that follows from it, both or neither. */
export function transitionRow(
  id: string,
  { set = {}, spawn }: { set?: Values | null; spawn?: { tableId: string; values?: Values | null } | null },
  actor = 'user',
): { spawnedId: string | null; warnings: string[] } {
  return runTransaction(() => {
    const row = requireRow(id);
    const source = requireTable(row.table_id);
    const values = readValues(source, set ?? {}, row.values);
    const isChanged = Object.keys(values).length > 0;
    const warnings = isChanged ? storeValues(source, row, values, actor) : [];
    const change = { rowId: id, values: set ?? {}, previous: row.values, actor };
    announce(source.id, { action: 'row_transition', ...change });
    if (!spawn) return { spawnedId: null, warnings };

    const target = requireTable(spawn.tableId);
    const origin = target.fields.find(field => field.ref_table_id === source.id);
    const given = { ...spawn.values };
    if (origin) given[origin.id] ??= id;
    const spawned = readNewValues(target, given);
    const spawnedId = rows.addRow(target.id, spawned, actor);
    announce(target.id, { action: 'row_created', rowId: spawnedId, values: spawned, actor });
    return { spawnedId, warnings };
  });
}

/** Null takes the value of a field away. */
function storeValues(table: BusinessTable, row: TableRow, changes: RowValues, actor: string): string[] {
  const merged = Object.entries({ ...row.values, ...changes }).filter(
    ([id, value]) => value !== null || !(id in changes),
  );
  const values = Object.fromEntries(merged);
  rows.setRowValues(row.id, values, actor);
  return stateWarnings(table.fields, row.values, values);
}

/** Those of these rows that are there; for whoever hears of changes and shows some of a table. */
export function readRows(tableId: string, ids: string[]): TableRow[] {
  const found = ids.slice(0, MAX_ROWS).flatMap(id => rows.getRow(id) ?? []);
  return found.filter(row => row.table_id === tableId);
}

interface ListRequest {
  filters?: Values | null;
  q?: string | null;
  /** A field or a time, and `:asc` behind it for the smallest first. */
  sort?: string | null;
  /** A select field: the rows come state by state. */
  group?: string | null;
  limit?: number;
  offset?: number;
}

export function listRows(tableId: string, request: ListRequest = {}): TableRow[] {
  const { filters, q, sort, group, limit = 200, offset = 0 } = request;
  for (const [name, count] of Object.entries({ limit, offset })) {
    if (!Number.isInteger(count) || count < 0) {
      throw new Refusal(400, `${name} must be a non-negative integer`);
    }
  }
  const fields = getTable(tableId)?.fields ?? [];
  const fieldOf = (id?: string | null) => fields.find(field => field.id === id) ?? null;
  const wanted = Object.entries(filters ?? {});
  const unknown = wanted.find(([id]) => !fieldOf(id));
  if (unknown) throw new Refusal(400, `unknown filter field: ${unknown[0]}`);
  // No value is an object or a truth.
  if (wanted.some(([, value]) => !['string', 'number'].includes(typeof value) && value !== null)) return [];

  const [key = '', direction] = (sort ?? '').split(':');
  const by = key === 'created_at' || key === 'updated_at' ? key : fieldOf(key);
  if (sort && !by) throw new Refusal(400, `unknown sort field: ${key}`);
  return findRows(
    { id: tableId, fields },
    {
      filters: wanted as [string, string | number | null][],
      text: q ?? '',
      groupBy: fieldOf(group),
      order: by && { by, isAscending: direction === 'asc' },
      limit: Math.min(limit, MAX_ROWS),
      offset,
    },
  );
}
