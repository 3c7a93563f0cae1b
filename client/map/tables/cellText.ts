import type { TableField, TableRow } from '../../../server/shared/records/tables.ts';

export const NO_VALUE = '—';

// Making one takes longer than drawing a row.
const formats = new Map<string, Intl.NumberFormat>();
function formatNumber(value: number, locale: string): string {
  const format =
    formats.get(locale) ??
    // Short numbers may be years or names; the last digits are what computers add to fractions.
    new Intl.NumberFormat(locale, { useGrouping: 'min2', maximumSignificantDigits: 15 });
  formats.set(locale, format);
  return format.format(value);
}

/** What a cell says of the value that a row holds in a field. */
export function cellText(
  { values }: Pick<TableRow, 'values'>,
  { id, type }: Pick<TableField, 'id' | 'type'>,
  { locale, relationLabel }: { locale: string; relationLabel: (fieldId: string, rowId: string) => string },
): string {
  const value: unknown = values[id] ?? '';
  if (value === '') return NO_VALUE;
  if (type === 'relation') return relationLabel(id, String(value)) || NO_VALUE;
  if (typeof value === 'number') return formatNumber(value, locale);
  // The files of a team have a name of their own.
  const text = typeof value === 'object' ? String((value as { name?: unknown }).name ?? '') : String(value);
  return (type === 'file' ? text.split(/[/\\]/).at(-1) : text) || NO_VALUE;
}
