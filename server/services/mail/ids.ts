import { createHash, randomUUID } from 'node:crypto';

/** An id for something that is made on this computer. */
export function newId(kind: 'mail' | 'draft' | 'out' | 'op' | 'upload'): string {
  return `${kind}-${randomUUID()}`;
}

/** An id that follows from what it stands for: downloaded again, a thing has the same one. */
export function idOf(kind: 'folder' | 'msg' | 'thread' | 'att', ...parts: (string | number)[]): string {
  return `${kind}-${createHash('sha256').update(parts.join(':')).digest('hex').slice(0, 32)}`;
}

/** Whether a text from outside may name a record, and a file that is called after it. */
export function isLocalId(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z0-9_-]{1,128}$/.test(value);
}
