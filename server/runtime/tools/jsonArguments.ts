import { isRecord } from '../../shared/isRecord.ts';
import { isText } from '../../shared/isText.ts';
import { parseWritten } from '../toolWire/index.ts';
import { textOf } from './definition.ts';

type Fields = Record<string, unknown>;

/**
 * The value of an argument that holds JSON text, or undefined when there is none. What doesn't fit is refused with the
 * name of the argument and the expected form: stored as it is, it would replace something good.
 */
export function jsonOf<Value>(
  args: Fields,
  name: string,
  fits: (value: unknown) => value is Value,
  form: string,
  read?: (json: string) => unknown,
): Value | undefined {
  const value = anyJsonOf(args, name, read);
  if (value === undefined) return undefined;
  if (!fits(value)) throw new Error(`${name} must be ${form}`);
  return value;
}

/** The same for a value of which somebody else finds out whether it fits. */
export function anyJsonOf(args: Fields, name: string, read?: (json: string) => unknown): unknown {
  const text = textOf(args[name]);
  if (!text.trim()) return undefined;
  try {
    return parseWritten(text, read);
  } catch (error) {
    throw new Error(`${name}: ${(error as Error).message}`);
  }
}

/** The pieces between the commas of a text. Models also send them as a list, or as the JSON of one. */
export function piecesOf(value: unknown): string[] {
  const list =
    typeof value === 'string' && /^\s*\[\s*(".*)?\]\s*$/s.test(value) ? parseWritten(value) : value;
  return (Array.isArray(list) ? list.map(textOf) : textOf(value).split(',')).map(piece => piece.trim());
}

export const isTextRecord = (value: unknown): value is Record<string, string> =>
  isRecord(value) && Object.values(value).every(isText);
export const isListOf =
  <Item>(fits: (item: unknown) => item is Item) =>
  (value: unknown): value is Item[] =>
    Array.isArray(value) && value.every(fits);
