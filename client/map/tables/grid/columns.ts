import type { FieldType, TableField } from '../../../../server/shared/records/tables.ts';

const WIDTHS: Record<FieldType, number> = {
  text: 130,
  number: 120,
  select: 110,
  date: 106,
  file: 160,
  relation: 120,
};
const FIRST_WIDTH = 192;

/**
 * The least widths of the columns in pixels. What a column holds doesn't widen it, or it would change its width as rows
 * come into view.
 */
export const columnWidths = (fields: Pick<TableField, 'type'>[]): number[] =>
  fields.map(({ type }, at) => (at === 0 ? FIRST_WIDTH : WIDTHS[type]));

/** Where the columns begin and end that lie between two places, in pixels from the first one. */
export function columnsBetween(widths: number[], from: number, to: number): { first: number; end: number } {
  let [first, end, left] = [0, 0, 0];
  for (const width of widths) {
    if (left + width <= from) first++;
    if (left < to) end++;
    left += width;
  }
  return { first, end };
}

/** A column's head leads from descending to ascending to no order. */
export function nextSort(sort: string, fieldId: string): string {
  if (sort === `${fieldId}:desc`) return `${fieldId}:asc`;
  return sort === `${fieldId}:asc` ? '' : `${fieldId}:desc`;
}
