import { likePattern } from '../../shared/likePattern.ts';
import type { BusinessTable, FieldValue, TableField, TableRow } from '../../shared/records/tables.ts';
import { searchable } from '../../shared/rules/text/searchable.ts';
import { queryAll } from '../db.ts';
import { cell, type Expression, shownCell, stateCell, VALUES } from './cells.ts';
import { asRows, type RowRecord } from './rows.ts';

export interface RowSelection {
  /** What fields must hold exactly, by field id; null for nothing. */
  filters?: [fieldId: string, value: FieldValue][];
  /** Words that stand somewhere in a row, as the user reads it. */
  text?: string;
}

export interface RowQuery extends RowSelection {
  /** All rows in the first state of this field come first, and those in none last. */
  groupBy?: TableField | null;
  /** A time or a field, and which way; by default the oldest row is the first. */
  order?: { by: 'created_at' | 'updated_at' | TableField; isAscending: boolean } | null;
  limit: number;
  offset?: number;
}

type Table = Pick<BusinessTable, 'id' | 'fields'>;

export function findRows(
  table: Table,
  { groupBy, order, limit, offset = 0, ...wanted }: RowQuery,
): TableRow[] {
  const [found, ...params] = selectRows(table, wanted);
  const sorting = [...(groupBy ? groupOrder(groupBy) : []), order ? rowOrder(order) : CREATION];
  return asRows(
    queryAll<RowRecord>(
      `SELECT row.* ${found} ORDER BY ${sorting.map(([sql]) => sql).join(', ')}, row.rowid LIMIT ? OFFSET ?`,
      [...params, ...sorting.flatMap(([, ...bound]) => bound), limit, offset],
    ),
  );
}

/** The end of a statement about some rows of a table, each called `row`. */
export function selectRows({ id, fields }: Table, { filters = [], text = '' }: RowSelection): Expression {
  const conditions: Expression[] = [
    ['row.table_id = ?', id],
    ...filters.map(([fieldId, value]): Expression => {
      const [held, ...path] = cell(fieldId);
      return [`${held} IS ?`, ...path, value];
    }),
  ];
  if (text) conditions.push(holding(text, fields));
  return [
    `FROM map_table_rows AS row WHERE ${conditions.map(([sql]) => sql).join(' AND ')}`,
    ...conditions.flatMap(([, ...params]) => params),
  ];
}

/** Nobody sees the ids of related rows, but what these are called, and what files are. */
function holding(text: string, fields: TableField[]): Expression {
  const wanted = searchable(text);
  const read = fields.filter(({ type }) => type !== 'relation');
  const named = fields.filter(({ type }) => type === 'relation' || type === 'file');
  const own: Expression = [
    `row.values_json LIKE ? ESCAPE '\\' AND EXISTS (SELECT 1 FROM json_each(${VALUES})
      WHERE instr(searchable(value), ?) AND key IN (SELECT value FROM json_each(?)))`,
    roughPattern(text),
    wanted,
    JSON.stringify(read.map(({ id }) => id)),
  ];
  const ways = [
    own,
    ...named.map((field): Expression => {
      const [name, ...params] = shownCell(field);
      return [`instr(searchable(${name}), ?)`, ...params, wanted];
    }),
  ];
  return [`(${ways.map(([sql]) => sql).join(' OR ')})`, ...ways.flatMap(([, ...params]) => params)];
}

/**
 * Finds all JSON that holds a text, and a little more, as SQLite knows both cases of English letters alone, and no
 * accents. To read the values of every row would take many times as long.
 */
const roughPattern = (text: string): string =>
  likePattern(JSON.stringify(text.normalize('NFC')).slice(1, -1)).replace(/\P{ASCII}/gu, sign =>
    /\p{Cased}/u.test(sign) || sign.normalize('NFD') !== sign ? '%' : sign,
  );

const CREATION: Expression = ['row.created_at'];

function rowOrder({ by, isAscending }: NonNullable<RowQuery['order']>): Expression {
  const way = isAscending ? 'ASC' : 'DESC';
  if (typeof by === 'string') return [`row.${by} ${way}`];
  const [value, ...params] = by.type === 'select' ? stateCell(by) : shownCell(by);
  return [`folded(${value}) ${way}`, ...params];
}

function groupOrder(field: TableField): Expression[] {
  const [place, ...params] = stateCell(field);
  return [[`${place} ASC NULLS LAST`, ...params], cell(field.id)];
}

/** What each row of a table holds in one field, the oldest first. */
export function valuesOf(tableId: string, fieldId: string): { id: string; value: FieldValue }[] {
  const [value, ...path] = cell(fieldId);
  return queryAll(
    `SELECT id, ${value} AS value FROM map_table_rows AS row WHERE table_id = ? ORDER BY created_at, rowid`,
    [...path, tableId],
  );
}

/** The rows in a state, whatever else a table holds. */
export function rowsInState(
  fieldId: string,
  state: string,
  { first, limit = -1 }: { first: 'oldest' | 'last changed'; limit?: number },
): TableRow[] {
  const order = first === 'oldest' ? 'row.created_at, row.rowid' : 'found.updated_at DESC';
  return asRows(
    queryAll<RowRecord>(
      `SELECT row.* FROM map_row_states AS found JOIN map_table_rows AS row ON row.id = found.row_id
        WHERE found.field_id = ? AND found.state = ? ORDER BY ${order} LIMIT ?`,
      [fieldId, state, limit],
    ),
  );
}
