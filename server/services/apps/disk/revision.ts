import { createHash } from 'node:crypto';
import { isRecord } from '../../../shared/isRecord.ts';

/** Names a value; in whatever order its members stand, the name is the same. */
export const revisionOf = (value: unknown): string =>
  `sha256:${createHash('sha256').update(canonical(value)).digest('hex')}`;

/** JSON with all members in order; those without a value are left out. */
function canonical(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(item => canonical(item ?? null)).join()}]`;
  if (!isRecord(value)) return JSON.stringify(value);
  const names = Object.keys(value).filter(name => value[name] !== undefined);
  return `{${names
    .sort()
    .map(name => `${JSON.stringify(name)}:${canonical(value[name])}`)
    .join()}}`;
}
