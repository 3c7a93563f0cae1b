import { today } from '../shared/today.ts';

/** Making a formatter takes a thousand times longer than using it. */
const formats = new Map<string, Intl.DateTimeFormat>();

function format(date: Date, locale: string, options: Intl.DateTimeFormatOptions): string {
  const key = locale + JSON.stringify(options);
  const known = formats.get(key) ?? new Intl.DateTimeFormat(locale, options);
  formats.set(key, known);
  return known.format(date);
}

/** As short as a list wants it: the time of today's mail, the day of older mail, and the year when it isn't this one. */
export function listTime(iso: string | null | undefined, locale: string, now = today()): string {
  const date = new Date(iso ?? '');
  if (Number.isNaN(date.getTime())) return '';
  if (date.toDateString() === now.toDateString()) {
    return format(date, locale, { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' });
  }
  const year = date.getFullYear() === now.getFullYear() ? undefined : 'numeric';
  return format(date, locale, { year, month: 'short', day: 'numeric' });
}

export function fullTime(iso: string, locale: string): string {
  const date = new Date(iso);
  if (Number.isNaN(date.getTime())) return '';
  return format(date, locale, { dateStyle: 'medium', timeStyle: 'short', hourCycle: 'h23' });
}
