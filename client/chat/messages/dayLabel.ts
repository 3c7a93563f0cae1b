/*
 * Compares and names timestamps by their calendar day in local time; labels are relative to the
 * shared `today`, so a computed label follows when that changes.
 */
import { translate as t } from '../../shared/i18n.ts';
import { today } from '../../shared/today.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

export function isSameDay(one: string, other: string): boolean {
  return new Date(one).toDateString() === new Date(other).toDateString();
}

/** The day of a message, as the user's calendar has it. */
export function dayLabel(timestamp: string): string {
  const date = new Date(timestamp);
  const now = today().getTime();
  if (date.toDateString() === new Date(now).toDateString()) return t('chat.date.today');
  // Dates are compared, not elapsed hours: 23:50 is yesterday by 00:10.
  if (date.toDateString() === new Date(now - DAY_MS).toDateString()) return t('chat.date.yesterday');
  return t('chat.date.md', { month: date.getMonth() + 1, day: date.getDate() });
}
