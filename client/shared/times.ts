import { readStoredTime } from '../../server/shared/rules/localTime.ts';
import { clientI18n } from './i18n.ts';

type Form = 'banner' | 'short' | 'full';

const TIME = { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const;
const FORMS: Record<Form, Intl.DateTimeFormatOptions> = {
  banner: { month: '2-digit', day: '2-digit', ...TIME },
  short: { month: 'short', day: 'numeric', ...TIME },
  full: { year: 'numeric', month: '2-digit', day: '2-digit', second: '2-digit', ...TIME },
};

/** A time of the backend in the language of the page, in local time; empty when it can't be read. */
export function formatTime(text: string | null | undefined, form: Form): string {
  const date = readStoredTime(text);
  return date ? new Intl.DateTimeFormat(clientI18n.global.locale.value, FORMS[form]).format(date) : '';
}

/** The same in the form that the language has for it; what can't be read is shown as it is. */
export function timeText(stored: string | null | undefined): string {
  if (!stored) return '—';
  const { value: locale } = clientI18n.global.locale;
  return readStoredTime(stored)?.toLocaleString(locale, { hourCycle: 'h23' }) ?? stored;
}
