import { isRecord } from '../isRecord.ts';
import { fail } from './protocolError.ts';

// Each of these refuses a value with the code of the rule that it breaks.

export function assertRecord(value: unknown, code: string): asserts value is Record<string, unknown> {
  if (!isRecord(value)) fail(code);
}

export function assertString(value: unknown, code: string): asserts value is string {
  if (typeof value !== 'string' || value.trim() === '' || value.length > 512) fail(code);
}

const KEY = /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/;

export function assertLogicalKey(value: unknown): asserts value is string {
  if (typeof value !== 'string' || !KEY.test(value)) fail('INVALID_LOGICAL_KEY');
}

const DATE = /\d{4}-(?:0[1-9]|1[0-2])-(?:0[1-9]|[12]\d|3[01])/;
const CLOCK = /(?:[01]\d|2[0-3]):[0-5]\d/;
const TIMESTAMP = new RegExp(
  `^${DATE.source}T${CLOCK.source}:[0-5]\\d(?:\\.\\d{1,3})?(?:Z|[+-]${CLOCK.source})$`,
);

export function assertTimestamp(value: unknown, code = 'INVALID_TIMESTAMP'): asserts value is string {
  if (typeof value !== 'string' || !TIMESTAMP.test(value)) fail(code);
}

const WHOLE_DATE = new RegExp(`^${DATE.source}$`);

export const isDate = (text: string): boolean => WHOLE_DATE.test(text);

/** Whether a number counts something, from the lowest that it may have. */
export const isCount = (value: unknown, lowest: number): value is number =>
  Number.isSafeInteger(value) && (value as number) >= lowest;
