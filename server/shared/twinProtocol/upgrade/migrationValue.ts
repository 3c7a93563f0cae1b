/*
 * Converts one stored value to what a target field can hold. The answer is wrapped in an object,
 * so that a valid null stays apart from a refusal. Relations and files are checked against the
 * projection and pass unchanged; the other types become numbers or text.
 */
import { isRecord } from '../../isRecord.ts';
import type { ShellField } from '../../records/twinShell.ts';
import type { TwinProjection } from '../../records/twins.ts';
import { isDate } from '../values.ts';
import { optionsOf, textOf } from './textOf.ts';

/** A value as another field can hold it; null if it can't. */
export function normalizeMigrationValue(
  field: ShellField,
  value: unknown,
  projection: TwinProjection,
): { value: unknown } | null {
  // An empty value fits a field of whatever type, so it skips the checks below.
  if (value === null || value === undefined || value === '') return { value: null };
  const valid = (converted: unknown, holds: boolean) => (holds ? { value: converted } : null);
  switch (field.type) {
    case 'number': {
      // `Number` trims text: ' 12.5 ' gives 12.5, while 'abc' gives NaN and is refused. Other
      // types are kept from `Number`, which would make 0 of an empty array.
      const number = ['number', 'boolean', 'string'].includes(typeof value) ? Number(value) : Number.NaN;
      return valid(number, Number.isFinite(number));
    }
    case 'select':
      return valid(textOf(value), optionsOf(field).includes(textOf(value)));
    case 'date':
      return valid(textOf(value), isDate(textOf(value)));
    case 'relation':
      return valid(value, isRowOf(field, value, projection));
    case 'file':
      return valid(value, isShared(value, projection));
    default:
      return { value: textOf(value) };
  }
}

function isRowOf({ refTableKey }: ShellField, value: unknown, { entities }: TwinProjection): boolean {
  // Just one colon, with text on both sides: 'orders:r1' passes, 'a:b:c' doesn't.
  if (typeof value !== 'string' || !/^[^:]+:[^:]+$/.test(value)) return false;
  if (refTableKey && !value.startsWith(`${refTableKey}:`)) return false;
  return Object.hasOwn(entities, value) && !entities[value]!.deleted;
}

function isShared(value: unknown, { artifacts }: TwinProjection): boolean {
  if (!isRecord(value) || !value.artifactId || !value.sha256) return false;
  const id = String(value.artifactId);
  // `hasOwn` keeps an id such as 'constructor' from finding an inherited property.
  const artifact = Object.hasOwn(artifacts, id) ? artifacts[id]! : null;
  return artifact?.status === 'shared' && artifact.sha256 === value.sha256;
}
