/*
 * Runs keepTrying on fake timers with writes that fail until there is room, and checks that they
 * are then stored in order.
 */
import { expect, test, vi } from 'vitest';
import { keepTrying } from './keepTrying.ts';

test('what a full disk has refused is stored as soon as there is room, though nothing else happens', () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  let hasRoom = false;
  const stored: string[] = [];
  const store = (text: string) => () => {
    if (!hasRoom) throw new Error('database or disk is full');
    stored.push(text);
  };
  keepTrying(store('first'));
  keepTrying(store('second'));
  // Several retries fail in this minute, and each must set the next timer.
  vi.advanceTimersByTime(60_000);
  expect(stored).toEqual([]);
  hasRoom = true;
  vi.advanceTimersByTime(10_000);
  expect(stored).toEqual(['first', 'second']);
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});
