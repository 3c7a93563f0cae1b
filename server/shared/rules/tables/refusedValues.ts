import type { TableRow } from '../../records/tables.ts';

type Shown = Pick<TableRow, 'values' | 'confirmedValues' | 'syncStatus' | 'lateFields'>;

/** Whether the team doesn't have what this device shows of a row, because of what others have done. */
export const isRefused = ({ syncStatus }: Partial<Shown>): boolean =>
  syncStatus === 'conflict' || syncStatus === 'blocked';

/** Whether that is so in one field. What is written into the others isn't stopped by it. */
export const isFieldRefused = (row: Shown, fieldId: string): boolean =>
  isRefused(row) &&
  (row.lateFields?.includes(fieldId) ??
    textOf(row.values[fieldId]) !== textOf(row.confirmedValues?.[fieldId]));

const textOf = (value: unknown): string => JSON.stringify(value ?? null);
