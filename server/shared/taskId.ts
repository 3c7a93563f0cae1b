/*
 * Joins a prefix, the current milliseconds and six random base-36 signs.
 */
import { randomInt } from 'node:crypto';

/** `nr-1798761600000-x3k9pa` */
export function newTaskId(prefix: string): string {
  // A small number is padded: 35 gives `z`, then `00000z`.
  return `${prefix}-${Date.now()}-${randomInt(36 ** 6)
    .toString(36)
    .padStart(6, '0')}`;
}
