import type { FieldType, FieldValue, TableField } from '../../records/tables.ts';

export const FIELD_TYPES: FieldType[] = ['text', 'number', 'select', 'date', 'file', 'relation'];

const NUMBER = /^\s*[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?\s*$/i;

type Reading = { value: FieldValue } | { fault: string };

/**
 * Whether a whole number is so long that its last digits become others. Nobody counts those of a power of ten, and of one that
 * JSON has read, nobody knows them any more.
 */
export function losesDigits(given: unknown): boolean {
  const isPower = typeof given === 'string' && /e/i.test(given);
  return Number.isInteger(Number(given)) && !Number.isSafeInteger(Number(given)) && !isPower;
}

/** Whether the number that a row holds is given for it again, perhaps as a text. */
export const isSameNumber = (stored: unknown, given: unknown): boolean =>
  typeof stored === 'number' && String(stored) === String(given);

/**
 * What a field keeps of a value that is given for it, or what is wrong with it. An empty value is none. Whether the row
 * that a relation names is there is for others to say.
 */
export function readFieldValue(
  { name, type, options }: Pick<TableField, 'name' | 'type' | 'options'>,
  given: unknown,
): Reading {
  if (given === null || given === undefined || given === '') return { value: null };
  const text = typeof given === 'object' ? JSON.stringify(given) : String(given);
  const fault = (reason: string): Reading => ({ fault: `field "${name}" ${reason}` });
  switch (type) {
    case 'number': {
      const isNumber = typeof given === 'number' || (typeof given === 'string' && NUMBER.test(given));
      if (!isNumber || !Number.isFinite(Number(given))) return fault('expects a number');
      return losesDigits(given)
        ? fault("can't keep all digits of such a long number: use a text field for it")
        : { value: Number(given) };
    }
    case 'select':
      return options?.some(({ value }) => value === text)
        ? { value: text }
        : fault(`value not in options: ${text}`);
    case 'date':
      return isCalendarDate(text) ? { value: text } : fault('expects a date (YYYY-MM-DD)');
    case 'file':
      return text.includes('..') ? { fault: `field "${name}": path traversal not allowed` } : { value: text };
    case 'relation':
      return { value: text };
    case 'text':
      return typeof given === 'number' && losesDigits(given)
        ? fault('expects a text: such a long number loses digits unless it stands in quotes')
        : { value: text };
  }
}

function isCalendarDate(text: string): boolean {
  const [, year, month, day] = (/^(\d{4})-(\d{2})-(\d{2})$/.exec(text) ?? []).map(Number);
  if (!month || !day) return false;
  const isLeapYear = year! % 4 === 0 && (year! % 100 !== 0 || year! % 400 === 0);
  const lengths = [31, isLeapYear ? 29 : 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31];
  return day <= (lengths[month - 1] ?? 0);
}
