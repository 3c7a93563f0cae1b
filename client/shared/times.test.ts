// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { parseTime } from './times.ts';

// A text without a zone is read as UTC. One with an offset is shifted: 03:04:05 at +08:00 falls on
// the day before.
test.each([
  ['2027-01-02 03:04:05', '2027-01-02T03:04:05.000Z'],
  ['2027-01-02T03:04:05', '2027-01-02T03:04:05.000Z'],
  ['2027-01-02T03:04:05.678Z', '2027-01-02T03:04:05.678Z'],
  ['2027-01-02T03:04:05+08:00', '2027-01-01T19:04:05.000Z'],
  ['yesterday', undefined],
  [null, undefined],
])('reads %j as %j', (text, time) => {
  expect(parseTime(text)?.toISOString()).toBe(time);
});
