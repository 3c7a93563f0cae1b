const MINUTE_MS = 60_000;
const MAX_MISSING_MINUTES = 120;

/** A stored time: ISO 8601, or what the database writes by itself. One that names no zone is in UTC. */
export const readStoredTime = (text: string | null | undefined): Date | null =>
  readMoment((text ?? '').replace(/^([\d-]+)[ T]([\d:.]+)$/, '$1T$2Z'));

/**
 * A moment that somebody has chosen, which is on the clock of this computer unless it names a zone. One in the hour that
 * summer time leaves out comes at the end of that hour.
 */
export function readMoment(text: string): Date | null {
  const time = new Date(text);
  if (Number.isNaN(time.getTime())) return null;
  const [, chosen] = /^(\d{4}-\d\d-\d\dT\d\d:\d\d)(?::[\d.]+)?$/.exec(text) ?? [];
  return chosen && chosen !== localMinute(time) ? endOfMissingHour(time) : time;
}

/** Takes the moment that the platform names instead, which is as far behind the end as the chosen one is in the hour. */
function endOfMissingHour(time: Date): Date {
  const isBefore = (minutes: number) => {
    const earlier = new Date(time.getTime() - minutes * MINUTE_MS);
    return earlier.getTimezoneOffset() !== time.getTimezoneOffset();
  };
  const past = Array.from({ length: MAX_MISSING_MINUTES }, (_, minute) => minute + 1).find(isBefore);
  return past ? new Date(time.getTime() - (past - 1) * MINUTE_MS) : time;
}

const pad = (part: number): string => String(part).padStart(2, '0');

/** "HH:MM" on the clock of this computer. */
export const timeOfDay = (time: Date): string => `${pad(time.getHours())}:${pad(time.getMinutes())}`;

/** "YYYY-MM-DDTHH:MM" on the clock of this computer: in autumn an hour of them comes twice. */
export const localMinute = (time: Date): string =>
  `${time.getFullYear()}-${pad(time.getMonth() + 1)}-${pad(time.getDate())}T${timeOfDay(time)}`;

/** In ISO 8601 with the zone of this computer, such as "2027-01-05T09:00:00+08:00". */
export function localIso(time: Date): string {
  const ahead = -time.getTimezoneOffset();
  const [hours, minutes] = [Math.floor(Math.abs(ahead) / 60), Math.abs(ahead) % 60];
  const zone = `${ahead < 0 ? '-' : '+'}${pad(hours)}:${pad(minutes)}`;
  return `${localMinute(time)}:${pad(time.getSeconds())}${zone}`;
}

/**
 * Whether one of these times of the day, "HH:MM", comes in this minute. What lies in the hour that summer time leaves out
 * comes at the end of that hour.
 */
export function isTimeFor(times: string[], now: Date): boolean {
  const before = new Date(now.getTime() - MINUTE_MS);
  const missing = Math.max(before.getTimezoneOffset() - now.getTimezoneOffset(), 0);
  const passed = times.map(time => minutesOf(timeOfDay(now)) - minutesOf(time));
  return passed.some(minutes => minutes >= 0 && minutes <= missing);
}

function minutesOf(time: string): number {
  const [hours, minutes] = time.split(':').map(Number);
  return hours! * 60 + minutes!;
}

/** Whether one of these stored times lies in the minute that the clock shows now, which comes twice in autumn. */
export const hasBegunIn = (now: Date, times: (string | null | undefined)[]): boolean =>
  times.map(readStoredTime).some(time => time && localMinute(time) === localMinute(now));

/** Whether a list of weekdays, in which both 0 and 7 are Sunday, holds the day of a time. */
export const isOnDayOf = (days: number[], time: Date): boolean => days.some(day => day % 7 === time.getDay());
