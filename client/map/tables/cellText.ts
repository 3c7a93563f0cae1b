import type { TableField, TableRow } from '../../../server/shared/records/tables.ts';
import { fileNameOf, filePathOf } from './rowTexts.ts';

export const NO_VALUE = '—';

// Making one takes longer than drawing a row.
const formats = new Map<string, Intl.NumberFormat>();
function formatNumber(value: number, locale: string): string {
  const size = Math.abs(value);
  // Nobody counts the noughts of others.
  const notation = size === 0 || (size >= 1e-6 && size < 1e15) ? 'standard' : 'scientific';
  const key = `${locale} ${notation}`;
  const format =
    formats.get(key) ??
    // Short numbers may be years or names; the last digits are what computers add to fractions.
    new Intl.NumberFormat(locale, { notation, useGrouping: 'min2', maximumSignificantDigits: 15 });
  formats.set(key, format);
  return format.format(value);
}

/** What a cell says of the value that a row holds in a field. */
export function cellText(
  row: TableRow,
  field: TableField,
  { locale, relationLabel }: { locale: string; relationLabel: (fieldId: string, rowId: string) => string },
): string {
  const value: unknown = row.values[field.id] ?? '';
  if (value === '') return NO_VALUE;
  if (typeof value === 'number') return formatNumber(value, locale);
  if (field.type === 'relation') return relationLabel(field.id, String(value)) || NO_VALUE;
  return field.type === 'file' ? fileNameOf(filePathOf(row, field)) : String(value);
}
