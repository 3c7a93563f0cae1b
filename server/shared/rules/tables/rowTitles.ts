import type { BusinessTable, TableField, TableRow } from '../../records/tables.ts';

/** The field that says what a row is about. */
export const titleField = ({ fields }: Pick<BusinessTable, 'fields'>): TableField | undefined =>
  fields.find(({ type }) => type === 'text') ?? fields[0];

/** What a row is called where others name it. */
export const rowTitle = ({ id }: Pick<TableRow, 'id'>, title: unknown): string =>
  String(title || id.slice(0, 8));

export function titleOfRow(row: TableRow, table: Pick<BusinessTable, 'fields'>): string {
  const field = titleField(table);
  return rowTitle(row, field && row.values[field.id]);
}
