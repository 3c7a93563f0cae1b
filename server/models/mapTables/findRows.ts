import type { FieldValue, TableRow } from '../../shared/records/tables.ts';
import { queryAll } from '../db.ts';
import { asRow, type RowRecord } from './rows.ts';

/** A damaged row holds nothing, as it would fail the whole statement. */
const VALUES = `CASE WHEN json_valid(values_json) THEN values_json ELSE '{}' END`;
/** What a row holds in a field, whose path is bound. */
const VALUE = `json_extract(${VALUES}, ?)`;

export interface RowQuery {
  /** What fields must hold exactly, by field id; null for nothing. */
  filters?: [fieldId: string, value: FieldValue][];
  /** Words that some value holds, but for those of the fields that `unsearched` names. */
  text?: string;
  unsearched?: string[];
  /** A time or a field, and which way; by default the oldest row is the first. */
  order?: { by: 'created_at' | 'updated_at' | { fieldId: string }; isAscending: boolean };
  limit: number;
  offset?: number;
}

export function findRows(tableId: string, query: RowQuery): TableRow[] {
  const { filters = [], text = '', unsearched = [], order, limit, offset = 0 } = query;
  const conditions = filters.map(() => `AND ${VALUE} IS ?`);
  const params: unknown[] = [tableId, ...filters.flatMap(([fieldId, value]) => [pathOf(fieldId), value])];
  if (text) {
    // Reading the values of every row would take four times as long.
    conditions.push(`AND values_json LIKE ? AND EXISTS (SELECT 1 FROM json_each(${VALUES})
      WHERE value LIKE ? AND key NOT IN (SELECT value FROM json_each(?)))`);
    params.push(`%${JSON.stringify(text).slice(1, -1)}%`, `%${text}%`, JSON.stringify(unsearched));
  }
  let sorting = 'created_at';
  if (order) {
    sorting = `${typeof order.by === 'string' ? order.by : VALUE} ${order.isAscending ? 'ASC' : 'DESC'}`;
    if (typeof order.by !== 'string') params.push(pathOf(order.by.fieldId));
  }
  return queryAll<RowRecord>(
    `SELECT * FROM map_table_rows WHERE table_id = ? ${conditions.join(' ')}
      ORDER BY ${sorting}, rowid LIMIT ? OFFSET ?`,
    [...params, limit, offset],
  ).map(asRow);
}

/** What each row of a table holds in one field, the oldest first. */
export const valuesOf = (tableId: string, fieldId: string): { id: string; value: FieldValue }[] =>
  queryAll(`SELECT id, ${VALUE} AS value FROM map_table_rows WHERE table_id = ? ORDER BY created_at, rowid`, [
    pathOf(fieldId),
    tableId,
  ]);

const pathOf = (fieldId: string): string => `$."${fieldId}"`;

/** The rows in a state, whatever else a table holds. */
export function rowsInState(
  fieldId: string,
  state: string,
  { first, limit = -1 }: { first: 'oldest' | 'last changed'; limit?: number },
): TableRow[] {
  const order = first === 'oldest' ? 'row.created_at, row.rowid' : 'found.updated_at DESC';
  return queryAll<RowRecord>(
    `SELECT row.* FROM map_row_states AS found JOIN map_table_rows AS row ON row.id = found.row_id
      WHERE found.field_id = ? AND found.state = ? ORDER BY ${order} LIMIT ?`,
    [fieldId, state, limit],
  ).map(asRow);
}
