const CHINA_OFFSET_MS = 8 * 60 * 60_000;

/** A moment as the official tool writes it: the time of day in China, wherever this computer is. */
export function officialTime(ms: number): string {
  return new Date(ms + CHINA_OFFSET_MS).toISOString().slice(0, 19).replace('T', ' ');
}

/** The moment that the official tool names; null when it names none. */
export function readOfficialTime(text: unknown): number | null {
  if (typeof text !== 'string') return null;
  const time = text.trim().replace(' ', 'T');
  const hasZone = /(?:Z|[+-]\d\d:?\d\d)$/i.test(time);
  const ms = Date.parse(hasZone ? time : `${time}+08:00`);
  return Number.isNaN(ms) ? null : ms;
}
