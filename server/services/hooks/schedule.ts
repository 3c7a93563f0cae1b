import type { Hook, TimeConfig } from '../../shared/records/hooks.ts';
import {
  hasBegunIn,
  isOnDayOf,
  isTimeFor,
  localMinute,
  readMoment,
  readStoredTime,
} from '../../shared/rules/localTime.ts';

const MINUTE_MS = 60_000;
/** So long after its moment a fire is still made up for. */
export const GRACE_MS = 2 * MINUTE_MS;
/** One check comes a moment earlier or later in its minute than another. */
const TOLERANCE_MS = 5000;

type Finding =
  | { state: 'due' | 'not due' | 'expired' }
  /** The computer was off: the interval goes on counting from the last time that was missed. */
  | { state: 'missed'; lastFiredAt: string };

/**
 * Whether a time trigger is to fire at this check. What has fired in this minute of the clock doesn't fire again: the
 * backend may have started anew, and in autumn an hour comes twice.
 */
export function checkTime(
  hook: Hook,
  now: Date,
  listFires: () => (string | null)[] = () => [hook.lastFiredAt],
): Finding {
  const config = hook.config as TimeConfig | null;
  const firedAt = readStoredTime(hook.lastFiredAt);
  const when = (isDue: boolean): Finding => ({ state: isDue ? 'due' : 'not due' });
  switch (config?.kind) {
    case 'once': {
      const moment = momentOf(config.at);
      if (firedAt || !(now.getTime() >= moment)) return { state: 'not due' };
      // It may have been registered a moment late.
      const late = now.getTime() - Math.max(moment, readStoredTime(hook.createdAt)?.getTime() ?? 0);
      return { state: late < GRACE_MS ? 'due' : 'expired' };
    }
    case 'interval': {
      const anchor = (firedAt ?? readStoredTime(hook.createdAt))?.getTime() ?? Number.NaN;
      const period = config.minutes * MINUTE_MS;
      const elapsed = now.getTime() - anchor;
      if (!(elapsed >= period + GRACE_MS)) return when(elapsed >= period - TOLERANCE_MS);
      const missed = Math.floor(elapsed / period) * period;
      return { state: 'missed', lastFiredAt: new Date(anchor + missed).toISOString() };
    }
    case 'daily':
    case 'weekly': {
      const isTime = isTimeFor(config.times, now) && isOnDay(config, now);
      return when(isTime && !hasBegunIn(now, listFires()));
    }
    default:
      return when(false);
  }
}

/**
 * When a trigger fires next, in ISO 8601; null for one that is paused, has fired for good or waits for an event. Intervals and
 * reminders may have to rest until a moment.
 */
export function computeNextFire(hook: Hook, now = new Date(), restsUntil: Date | null = null): string | null {
  const config = hook.config as TimeConfig | null;
  if (!hook.enabled || hook.type !== 'time' || !config) return null;
  switch (config.kind) {
    case 'once':
      return hook.lastFiredAt ? null : isoOf(Math.max(momentOf(config.at), restsUntil?.getTime() ?? 0));
    case 'interval': {
      const anchor = (readStoredTime(hook.lastFiredAt) ?? readStoredTime(hook.createdAt) ?? now).getTime();
      const period = config.minutes * MINUTE_MS;
      const missed = Math.ceil(((restsUntil ?? now).getTime() - anchor) / period);
      return isoOf(anchor + Math.max(missed, 1) * period);
    }
    case 'daily':
    case 'weekly': {
      const week = Array.from({ length: 8 }, (_, offset) => offset);
      const moments = week.flatMap(offset => config.times.map(time => atTime(now, offset, time)));
      const coming = moments.filter(moment => moment > now && isOnDay(config, moment));
      return isoOf(Math.min(...coming.map(moment => moment.getTime())));
    }
    default:
      return null;
  }
}

/**
 * A moment in the form with a "T", in which it is local time unless it names a zone; null for what is none. Models
 * write "2027-01-05 09:00" and dates alone, too.
 */
export function momentText(at: unknown): string | null {
  if (typeof at !== 'string' || !/\d{4}/.test(at)) return null;
  const text = at.trim().replace(/T(?=\d:)/, 'T0');
  const time = new Date(/^[\d-]+$/.test(text) ? `${text} 00:00` : text);
  if (Number.isNaN(time.getTime())) return null;
  return /^\d{4}-\d\d-\d\dT/.test(text) ? text : localMinute(time);
}

/** In milliseconds; not a number for what is no moment. */
export const momentOf = (at: string): number => readMoment(momentText(at) ?? '')?.getTime() ?? Number.NaN;

const isoOf = (time: number): string | null => (Number.isFinite(time) ? new Date(time).toISOString() : null);

const isOnDay = (config: TimeConfig, time: Date): boolean =>
  config.kind !== 'weekly' || isOnDayOf(config.days, time);

function atTime(today: Date, offset: number, time: string): Date {
  const day = new Date(today.getFullYear(), today.getMonth(), today.getDate() + offset, 12);
  return readMoment(`${localMinute(day).slice(0, 10)}T${time}`)!;
}
