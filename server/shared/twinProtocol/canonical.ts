import { createHash } from 'node:crypto';
import { fail } from './protocolError.ts';

/** The one text of a JSON value (RFC 8785), the same on every computer: what hashes are made of. */
export function canonicalStringify(value: unknown): string {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return JSON.stringify(value);
  if (Number.isFinite(value)) return JSON.stringify(value);
  // Not with `map`, which leaves out missing elements.
  if (Array.isArray(value)) return `[${Array.from(value, canonicalStringify).join(',')}]`;
  if (!isPlainObject(value)) fail('INVALID_JSON_VALUE');
  const members = Object.keys(value)
    .sort()
    .map(name => `${JSON.stringify(name)}:${canonicalStringify(value[name])}`);
  return `{${members.join(',')}}`;
}

function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

export const contentHash = (value: unknown): string =>
  `sha256:${createHash('sha256').update(canonicalStringify(value)).digest('hex')}`;
