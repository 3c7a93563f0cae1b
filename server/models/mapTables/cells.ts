import type { TableField } from '../../shared/records/tables.ts';
import { titleField } from '../../shared/rules/tables/rowTitles.ts';
import { listFields } from './fields.ts';

/** A part of a statement, and what is bound in it. */
export type Expression = [sql: string, ...params: unknown[]];

const valuesIn = (row: string): string =>
  // A damaged row holds nothing, as it would fail the whole statement.
  `CASE WHEN json_valid(${row}.values_json) THEN ${row}.values_json ELSE '{}' END`;

const pathOf = (fieldId: string): string => `$."${fieldId}"`;

/** All that `row` holds, by field id. */
export const VALUES = valuesIn('row');

/** What `row` holds in a field. */
export const cell = (fieldId: string): Expression => [`json_extract(${VALUES}, ?)`, pathOf(fieldId)];

/** What the user reads there: a row of another table is shown by its title, and a file by its name. */
export function shownCell({ id, type, ref_table_id: tableId }: TableField): Expression {
  const [value, ...path] = cell(id);
  if (type === 'file') {
    const name = `SELECT name FROM uploaded_files WHERE path = ${value}`;
    return [`COALESCE((${name}), ${value})`, ...path, ...path];
  }
  if (type !== 'relation') return [value, ...path];
  const title = titleField({ fields: listFields(tableId ?? '') });
  const titles = `SELECT json_extract(${valuesIn('linked')}, ?) FROM map_table_rows AS linked`;
  return [`(${titles} WHERE linked.id = ${value})`, pathOf(title?.id ?? ''), ...path];
}

/** The place of its state in the order of the field; behind all others if that was removed, and null without one. */
export function stateCell({ id, options }: TableField): Expression {
  const [value, ...path] = cell(id);
  const states = JSON.stringify((options ?? []).map(option => option.value));
  return [
    `(SELECT COALESCE((SELECT key FROM json_each(?) WHERE value = state), 1e9)
      FROM (SELECT ${value} AS state) WHERE state IS NOT NULL)`,
    states,
    ...path,
  ];
}
