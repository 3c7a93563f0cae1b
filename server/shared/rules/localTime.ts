/** A stored time: ISO 8601, or what the database writes by itself. One that names no zone is in UTC. */
export const readStoredTime = (text: string | null | undefined): Date | null =>
  readMoment((text ?? '').replace(/^([\d-]+)[ T]([\d:.]+)$/, '$1T$2Z'));

/** A moment that somebody has chosen, which is on the clock of this computer unless it names a zone. */
export function readMoment(text: string): Date | null {
  const time = new Date(text);
  return Number.isNaN(time.getTime()) ? null : time;
}

const pad = (part: number): string => String(part).padStart(2, '0');

/** "HH:MM" on the clock of this computer. */
export const timeOfDay = (time: Date): string => `${pad(time.getHours())}:${pad(time.getMinutes())}`;

/** "YYYY-MM-DDTHH:MM" on the clock of this computer: in autumn an hour of them comes twice. */
export const localMinute = (time: Date): string =>
  `${time.getFullYear()}-${pad(time.getMonth() + 1)}-${pad(time.getDate())}T${timeOfDay(time)}`;

/** Whether a list of weekdays, in which both 0 and 7 are Sunday, holds the day of a time. */
export const isOnDayOf = (days: number[], time: Date): boolean => days.some(day => day % 7 === time.getDay());
