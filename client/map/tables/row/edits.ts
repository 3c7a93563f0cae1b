import type { RowValues, TableField } from '../../../../server/shared/records/tables.ts';
import { losesDigits, readFieldValue } from '../../../../server/shared/rules/tables/fieldValues.ts';
import { plainNumber } from './typedNumber.ts';

/** What a form holds: texts for numbers, and what teams keep of a file. */
export type Values = Record<string, unknown>;

export const isEmpty = (value: unknown): boolean => (value ?? '') === '';

/** What the backend is told of a value that the form holds. */
export const meantBy = ({ type }: TableField, value: unknown): unknown =>
  type === 'number' && typeof value === 'string' ? plainNumber(value) : value;

/** Whoever types a date by its last two digits of the year gets one that is two thousand years old. */
const FIRST_YEAR = '1000';

/** What is wrong with a value that the user has typed; the row that it links to may be gone. */
export function findTypingFault(field: TableField, value: unknown): 'unreadable' | 'tooLong' | null {
  const meant = meantBy(field, value);
  if (!('fault' in readFieldValue(field, meant))) {
    return field.type === 'date' && meant && String(meant) < FIRST_YEAR ? 'unreadable' : null;
  }
  return field.type === 'number' && losesDigits(meant) ? 'tooLong' : 'unreadable';
}

/** What the user has changed, and nothing else, so that what others have changed meanwhile stays. */
export function changesOf(fields: TableField[], edits: Values, stored: RowValues): Values {
  const changed = fields.filter(
    field => field.id in edits && keptOf(field, edits[field.id]) !== keptOf(field, stored[field.id]),
  );
  return Object.fromEntries(changed.map(field => [field.id, meantBy(field, edits[field.id])]));
}

/** As the backend keeps it: "12" and 12 are the same number. */
function keptOf(field: TableField, value: unknown): unknown {
  const reading = readFieldValue(field, meantBy(field, value));
  return 'fault' in reading ? value : reading.value;
}
