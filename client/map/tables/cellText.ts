import type { TableField, TableRow } from '../../../server/shared/records/tables.ts';
import { fileNameOf } from './rowTexts.ts';

export const NO_VALUE = '—';

/** As it is typed and searched for: it may be a year or a name. The last digits are what computers add to fractions. */
export const formatNumber = (value: number): string =>
  String(Number.isInteger(value) ? value : Number(value.toPrecision(15)));

/** What a cell says of the value that a row holds in a field. */
export function cellText(
  row: TableRow,
  field: TableField,
  relationLabel: (fieldId: string, rowId: string) => string,
): string {
  const value: unknown = row.values[field.id] ?? '';
  if (value === '') return NO_VALUE;
  if (typeof value === 'number') return formatNumber(value);
  if (field.type === 'relation') return relationLabel(field.id, String(value)) || NO_VALUE;
  return field.type === 'file' ? fileNameOf(row, field) : String(value);
}
