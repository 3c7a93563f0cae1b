/*
 * Pins the rules of the schedule to fixed clocks: whether a trigger is due at a check, when it
 * fires next and how written moments are brought into one form. The tables share one builder of
 * hooks and a few configs. Times are local to the computer, except in the summer time cases, which
 * set a zone that is undone after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { Hook, TimeConfig } from '../../shared/records/hooks.ts';
import { checkTime, computeNextFire, momentText } from './schedule.ts';

afterEach(() => vi.unstubAllEnvs());

/** A Tuesday, on the clock of this computer. */
const at = (time: string, day = 5) => new Date(`2027-01-0${day}T${time}`);
/**
 * Created at 08:00:20 unless a case says otherwise. An hourly trigger that hasn't fired counts
 * from there: at 09:00:00 it has run 59:40, short of the 59:55 from which it is due.
 */
const hook = (config: TimeConfig, lastFired?: Date, created = at('08:00:20')): Hook => ({
  id: 'h',
  agentId: 'a',
  description: '',
  type: 'time',
  config,
  instruction: '',
  enabled: true,
  origin: 'manual',
  deliveryMode: 'intra',
  fireCount: 0,
  lastFiredAt: lastFired?.toISOString() ?? null,
  consecutiveFailures: 0,
  createdAt: created.toISOString(),
  updatedAt: '',
});

const once: TimeConfig = { kind: 'once', at: '2027-01-05T09:00' };
const hourly: TimeConfig = { kind: 'interval', minutes: 60 };
/**
 * The later time stands first, so the next fire has to be the smallest moment, not the first of
 * the list.
 */
const daily: TimeConfig = { kind: 'daily', times: ['18:30', '09:00'] };
const sundays = (day: number): TimeConfig => ({ kind: 'weekly', days: [day], times: ['09:00'] });

// Lateness counts from the moment or the registration, whichever came later: 09:02:00 is exactly
// two minutes late and expired, but registered at 09:01:50 a trigger is 70 seconds late at
// 09:03:00. The interval last fired at 08:00 has run 200 minutes by 11:20, so three whole hours
// are added, giving 11:00.
test.each<[string, Hook, Date, object]>([
  ['once, before its moment', hook(once), at('08:59:59'), { state: 'not due' }],
  ['once, at its moment', hook(once), at('09:00:00'), { state: 'due' }],
  ['once, just missed', hook(once), at('09:01:59'), { state: 'due' }],
  ['once, missed', hook(once), at('09:02:00'), { state: 'expired' }],
  ['once, registered late', hook(once, undefined, at('09:01:50')), at('09:03:00'), { state: 'due' }],
  ['once, fired', hook(once, at('09:00')), at('09:01'), { state: 'not due' }],
  ['an interval, too early', hook(hourly), at('09:00:00'), { state: 'not due' }],
  ['an interval, a moment early', hook(hourly, at('08:00:03')), at('09:00:00'), { state: 'due' }],
  [
    'an interval, after hours off',
    hook(hourly, at('08:00')),
    at('11:20'),
    { state: 'missed', lastFiredAt: at('11:00').toISOString() },
  ],
  ['daily, in its minute', hook(daily), at('09:00:59'), { state: 'due' }],
  [
    'daily, again after a restart within the minute',
    hook(daily, at('09:00:01')),
    at('09:00:40'),
    { state: 'not due' },
  ],
  ['daily, missed', hook(daily), at('09:01'), { state: 'not due' }],
  ['weekly, on another day', hook(sundays(0)), at('09:00'), { state: 'not due' }],
  ['weekly, on Sunday as 0', hook(sundays(0)), at('09:00', 3), { state: 'due' }],
  ['weekly, on Sunday as 7', hook(sundays(7)), at('09:00', 3), { state: 'due' }],
])('%s', (_, trigger, now, finding) => {
  expect(checkTime(trigger, now)).toEqual(finding);
});

test.each<[Hook, Date | null]>([
  [hook(once), at('09:00')],
  [hook(once, at('09:00')), null],
  [hook(hourly), at('09:00:20')],
  [hook(daily), at('09:00')],
  [hook(sundays(7)), new Date('2027-01-10T09:00')],
  [{ ...hook(daily), enabled: false }, null],
])('the next fire of %j', (trigger, next) => {
  expect(computeNextFire(trigger, at('08:30'))).toBe(next?.toISOString() ?? null);
});

test.each<TimeConfig>([
  { kind: 'once', at: '2027-03-28T02:30' },
  { kind: 'daily', times: ['02:30'] },
  { kind: 'weekly', days: [7], times: ['02:00'] },
])('in the night of summer time, %j comes at the end of the missing hour, once', config => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  // Ten seconds after 02:00 has become 03:00 in Berlin.
  const end = new Date('2027-03-28T01:00:10Z');
  const minutesLater = (count: number) => new Date(end.getTime() + count * 60_000);
  expect(checkTime(hook(config), minutesLater(-1))).toEqual({ state: 'not due' });
  expect(checkTime(hook(config), end)).toEqual({ state: 'due' });
  // The last of these is 03:30, where JavaScript itself puts the 02:30 that this night lacks.
  for (const minute of [0, 1, 30]) {
    expect(checkTime(hook(config, end), minutesLater(minute))).toEqual({ state: 'not due' });
  }
  expect(computeNextFire(hook(config), minutesLater(-60))).toBe('2027-03-28T01:00:00.000Z');
});

// A date alone means local midnight, whereas JavaScript would read it as midnight in UTC. Text
// that names its zone stays as it is.
test.each([
  ['2027-01-05T09:00', '2027-01-05T09:00'],
  ['2027-01-05 09:00', '2027-01-05T09:00'],
  ['2027-01-05 9:00', '2027-01-05T09:00'],
  ['2027-01-05T9:00', '2027-01-05T09:00'],
  ['2027-01-05', '2027-01-05T00:00'],
  ['2027-01-05T09:00:00Z', '2027-01-05T09:00:00Z'],
  ['tomorrow', null],
  [5, null],
])('the moment %j is %j', (written, text) => {
  expect(momentText(written)).toBe(text);
});
