/*
 * Turns the backend's stored times into local text in the interface's current language. Every
 * function goes through `format`, which yields '—' for a time that can't be read.
 */
import { readStoredTime } from '../../server/shared/rules/localTime.ts';
import { clientI18n } from '../shared/i18n.ts';

const CLOCK = { hour: '2-digit', minute: '2-digit', second: '2-digit', hourCycle: 'h23' } as const;
const DAY = { year: 'numeric', month: '2-digit', day: '2-digit' } as const;

const format = (text: string | null | undefined, form: Intl.DateTimeFormatOptions): string =>
  readStoredTime(text)?.toLocaleString(clientI18n.global.locale.value, form) ?? '—';

/** "09:41:58" in local time, from a time of the backend. */
export const clockTime = (text: string | null | undefined): string => format(text, CLOCK);
export const fullTime = (text: string | null | undefined): string => format(text, { ...DAY, ...CLOCK });

/** "09:41:58", and the day behind it unless that is today. */
export function lastTime(text: string | null | undefined): string {
  const day = format(text, DAY);
  const isToday = day === format(new Date().toISOString(), DAY);
  // Without the second check an unreadable time would come out as "— · —", since '—' never equals
  // today's date.
  return isToday || !readStoredTime(text) ? clockTime(text) : `${clockTime(text)} · ${day}`;
}
