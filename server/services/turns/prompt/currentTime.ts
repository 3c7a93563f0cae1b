/** The time as an agent reads it: once, beside the message that begins its turn, or in a prompt for one turn alone. */
export function currentTime(now = new Date()): string {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  const local = new Date(now.getTime() - now.getTimezoneOffset() * 60_000);
  const weekday = new Intl.DateTimeFormat('en-US', { weekday: 'long' }).format(now);
  return `[Current Time]
UTC: ${dateTime(now)}
Local: ${dateTime(local)} (${timeZone || 'UTC'})
Weekday: ${weekday}`;
}

const dateTime = (date: Date) => date.toISOString().slice(0, 19).replace('T', ' ');
