import type { EventConfig, Hook, TimeConfig } from '../../../server/shared/records/hooks.ts';
import { readMoment, readStoredTime } from '../../../server/shared/rules/localTime.ts';
import { isOnce, isSpent, wiringOf } from '../../../server/shared/rules/triggers.ts';
import { clientI18n, translate as t } from '../../shared/i18n.ts';
import { joinList } from '../../shared/text.ts';
import { nameOfEvent } from '../wakes.ts';

/** The first of January 2024 was a Monday. */
const MONDAY = new Date(2024, 0, 1);
const SUNDAY = 7;

/** The one time that it was made for has gone by while the backend was away. */
export function isExpired({ type, config, lastFiredAt, enabled }: Hook, now = new Date()): boolean {
  return (
    type === 'time' && isOnce(config) && !lastFiredAt && !enabled && (readMoment(config.at) ?? now) < now
  );
}

/** It watches a table for a node of the business map, whose knowledge no other turn may see. */
export const isMapWatch = (hook: Hook): boolean =>
  wiringOf(hook) !== null && (hook.config as EventConfig | null)?.event === 'table_updated';

/** When it fires; `nameOf` knows how what it waits for is called. */
export function describeSchedule({ type, config }: Hook, nameOf = (id: string) => id): string {
  if (type === 'event') {
    const { event = '?', filters = {} } = (config ?? {}) as Partial<EventConfig>;
    const conditions = Object.entries(filters).map(([field, value]) => {
      const name = nameOf(String(value));
      // What it is about needs no further words.
      return /id$/i.test(field) ? name : `${field}=${name}`;
    });
    const which =
      conditions.length > 0 ? t('chat.hooks.when.eventFilters', { filters: conditions.join(', ') }) : '';
    return t('chat.hooks.when.event', { event: nameOfEvent(event) }) + which;
  }
  const time = config as TimeConfig | null;
  switch (time?.kind) {
    case 'once':
      return t('chat.hooks.when.once', { at: formatMoment(time.at, readMoment(time.at)) });
    case 'interval':
      return t('chat.hooks.when.interval', { minutes: time.minutes });
    case 'weekly':
      return t('chat.hooks.when.weekly', { days: listDays(time.days), times: time.times.join(' ') });
    default:
      return t('chat.hooks.when.daily', { times: time?.times?.join(' ') ?? '' });
  }
}

/** How it stands. */
export function describeStatus(hook: Hook): string {
  if (isSpent(hook)) return t('chat.hooks.spent');
  if (isExpired(hook)) return t('chat.hooks.expired');
  if (!hook.enabled) return t('chat.hooks.paused');
  if (hook.type === 'event') return t('chat.hooks.eventArmed');
  if (!hook.nextFireAt) return t('chat.hooks.never');
  return t('chat.hooks.nextFire', { time: formatMoment(hook.nextFireAt) });
}

/** From Monday to Sunday, which has two numbers. */
function listDays(days: number[]): string {
  const { format } = new Intl.DateTimeFormat(clientI18n.global.locale.value, { weekday: 'short' });
  const nameOf = (day: number) => format(new Date(MONDAY.getTime() + (day - 1) * 24 * 60 * 60 * 1000));
  const sorted = [...new Set(days.map(day => day || SUNDAY))].sort((a, b) => a - b);
  return joinList(sorted.map(nameOf));
}

/** A time as short as the language writes it; one that can't be read stays as it is. */
export function formatMoment(text: string, date = readStoredTime(text)): string {
  if (!date) return text;
  const form = { month: 'numeric', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const;
  return new Intl.DateTimeFormat(clientI18n.global.locale.value, { ...form, hourCycle: 'h23' }).format(date);
}
