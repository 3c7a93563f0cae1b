/*
 * Keeps the fields of tables in `map_table_fields` and reads them back as `TableField`. What is
 * read passes through `asField`, which undoes the form in which `addField` and `changeField` store
 * options and `required`. Lists come in the order of `sort`, which a new field gets from
 * `nextSort`.
 */
import { randomUUID } from 'node:crypto';
import type { TableField } from '../../shared/records/tables.ts';
import { normalizeOptions } from '../../shared/rules/tables/selectOptions.ts';
import { queryAll, queryGet, queryRun } from '../db.ts';
import { readList } from '../jsonColumns.ts';
import { nextSort } from '../nextSort.ts';

/**
 * As SQLite holds it: `required` is a number, and the options are still JSON text.
 */
type FieldRow = Omit<TableField, 'options' | 'required'> & { required: number };

export type NewField = Pick<TableField, 'name' | 'type' | 'options' | 'ref_table_id' | 'required'>;

/** The fields of some tables in their order, by table. */
export function listFieldsOf(tableIds: string[]): Map<string, TableField[]> {
  // The ids are bound as one JSON array, so the statement is the same for one table or hundreds.
  // Equal `sort` values fall back to the creation time, then to `rowid`.
  const rows = queryAll<FieldRow>(
    `SELECT * FROM map_table_fields WHERE table_id IN (SELECT value FROM json_each(?))
      ORDER BY sort, created_at, rowid`,
    [JSON.stringify(tableIds)],
  );
  // Grouping keeps the order of the query. A table without fields has no entry, so callers fall
  // back to an empty list.
  return Map.groupBy(rows.map(asField), field => field.table_id);
}

export const listFields = (tableId: string): TableField[] => listFieldsOf([tableId]).get(tableId) ?? [];

export function getField(id: string): TableField | null {
  const row = queryGet<FieldRow>('SELECT * FROM map_table_fields WHERE id = ?', [id]);
  return row && asField(row);
}

export function addField(tableId: string, field: NewField): string {
  const id = randomUUID();
  queryRun(
    `INSERT INTO map_table_fields (id, table_id, name, type, options_json, ref_table_id, required, sort)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
    [
      id,
      tableId,
      field.name,
      field.type,
      field.options && JSON.stringify(field.options),
      field.ref_table_id,
      Number(field.required),
      nextSort('map_table_fields', 'table_id', tableId),
    ],
  );
  return id;
}

/** Null keeps the value. */
export function changeField(
  id: string,
  { name, options, required }: { [Name in 'name' | 'options' | 'required']?: TableField[Name] | null },
): void {
  // A `required` of false is bound as 0, which COALESCE takes, so a field can be made optional
  // again; only null or undefined keeps it. An empty list of options is stored as `[]`, and
  // replaces the old ones.
  queryRun(
    `UPDATE map_table_fields SET name = COALESCE(?, name), options_json = COALESCE(?, options_json),
      required = COALESCE(?, required) WHERE id = ?`,
    [name, options && JSON.stringify(options), (required ?? null) === null ? null : Number(required), id],
  );
}

/** Its values stay in the rows. */
export function deleteField(id: string): void {
  // `asRows` leaves out values whose field is gone, so those that stay are not handed out with a
  // row.
  queryRun('DELETE FROM map_table_fields WHERE id = ?', [id]);
}

export function deleteFieldsOf(tableId: string): void {
  queryRun('DELETE FROM map_table_fields WHERE table_id = ?', [tableId]);
}

/**
 * Only select fields get a list of options; all others have null, whatever their column holds.
 */
const asField = (row: FieldRow): TableField => ({
  ...row,
  options: row.type === 'select' ? normalizeOptions(readList(row.options_json ?? null)) : null,
  required: row.required === 1,
});
