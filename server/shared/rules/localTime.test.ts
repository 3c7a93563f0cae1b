/*
 * Checks that stored times without a zone are read as UTC, while chosen moments follow the
 * computer's clock.
 */
import { expect, test, vi } from 'vitest';
import { localIso, readMoment, readStoredTime } from './localTime.ts';

test.each([
  ['2027-01-02 03:04:05', '2027-01-02T03:04:05.000Z'],
  ['2027-01-02T03:04:05', '2027-01-02T03:04:05.000Z'],
  ['2027-01-02T03:04:05.678Z', '2027-01-02T03:04:05.678Z'],
  ['2027-01-02T03:04:05+08:00', '2027-01-01T19:04:05.000Z'],
  ['2027-01-02', '2027-01-02T00:00:00.000Z'],
  ['yesterday', undefined],
  [null, undefined],
])('reads %j as %j, wherever the computer is', (text, time) => {
  // Tokyo is nine hours ahead, so a chosen 03:04 becomes 18:04 UTC the day before.
  vi.stubEnv('TZ', 'Asia/Tokyo');
  expect(readStoredTime(text)?.toISOString()).toBe(time);
  expect(readMoment('2027-01-02T03:04')?.toISOString()).toBe('2027-01-01T18:04:00.000Z');
});

// St. John's covers a negative offset with a half hour: 210 minutes behind must give -03:30, not
// -04:30.
test.each([
  ['Asia/Shanghai', '2027-01-05T15:00:00+08:00'],
  ['America/St_Johns', '2027-01-05T03:30:00-03:30'],
  ['UTC', '2027-01-05T07:00:00+00:00'],
])('a moment in %s names its zone', (zone, text) => {
  vi.stubEnv('TZ', zone);
  expect(localIso(new Date('2027-01-05T07:00:00Z'))).toBe(text);
});
