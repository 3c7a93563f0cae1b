import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { everyMinute } from './everyMinute.ts';

beforeEach(() => void vi.useFakeTimers({ now: new Date('2027-03-01T08:59:20.500Z') }));
afterEach(() => void vi.useRealTimers());

test('checks at once and as each minute begins, once each', () => {
  const seen: string[] = [];
  const stop = everyMinute(now => seen.push(now.toISOString().slice(11, 23)));
  vi.advanceTimersByTime(40_000);
  vi.advanceTimersByTime(60_000);
  // The computer wakes up in the middle of a later minute.
  vi.setSystemTime(new Date('2027-03-01T12:30:45Z'));
  vi.advanceTimersByTime(60_000);
  expect(seen.slice(0, 2)).toEqual(['08:59:20.500', '09:00:00.000']);
  expect(seen.at(-1)).toBe('12:31:44.500');
  vi.advanceTimersByTime(15_000);
  expect(seen.at(-1)).toBe('12:32:00.000');

  stop();
  vi.advanceTimersByTime(120_000);
  expect(seen.at(-1)).toBe('12:32:00.000');
});

test('a check that fails ends nothing, and is made again', () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const check = vi.fn(() => {
    throw new Error('The disk is full');
  });
  const stop = everyMinute(check);
  vi.advanceTimersByTime(40_000);
  expect(check).toHaveBeenCalledTimes(2);
  stop();
});
