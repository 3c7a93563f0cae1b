/*
 * Turns the place where a page of threads ended into a URL-safe token and back. No token means the
 * first page; one that doesn't hold two strings is refused with a 400.
 */
import { t } from '../../../i18n/index.ts';
import { Refusal } from '../../../shared/refusal.ts';

/** The last thread of a page; the next page begins behind it. */
export interface Cursor {
  updatedAt: string;
  id: string;
}

export function cursorEncode({ updatedAt, id }: Cursor): string {
  return Buffer.from(JSON.stringify([updatedAt, id])).toString('base64url');
}

export function cursorDecode(cursor: string | null | undefined): Cursor | undefined {
  if (!cursor) return undefined;
  const [updatedAt, id] = readList(cursor);
  if (typeof updatedAt !== 'string' || typeof id !== 'string')
    throw new Refusal(400, t('mail.thread.badCursor'));
  return { updatedAt, id };
}

/**
 * Broken JSON and JSON that isn't an array both give an empty list, so the type check in
 * `cursorDecode` refuses them.
 */
function readList(cursor: string): unknown[] {
  try {
    const list: unknown = JSON.parse(Buffer.from(cursor, 'base64url').toString());
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}
