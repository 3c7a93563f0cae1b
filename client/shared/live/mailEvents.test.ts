// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { subscribeMailEvents } from './mailEvents.ts';

// The fake clock has to move `performance.now()` as well, which measures the half second.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function follow() {
  const callback = vi.fn();
  const reconnected = new Set<() => void>();
  let handlers: Record<string, (data: unknown) => void> = {};
  const end = subscribeMailEvents(callback, {
    follow: (table, { onReconnected = () => {} } = {}) => {
      handlers = table as typeof handlers;
      reconnected.add(onReconnected);
      return () => {
        handlers = {};
        reconnected.delete(onReconnected);
      };
    },
  });
  const tell = (accountId: string) => handlers.mail_thread_updated?.({ accountId });
  return { callback, reconnected, end, tell };
}

test('a burst gives one callback, and the same event counts once within half a second', () => {
  const { callback, reconnected, tell } = follow();
  tell('a');
  vi.advanceTimersByTime(100);
  tell('b');
  // A reconnection restarts the pause like any event: `b` came at 100 ms, so the call is due at
  // 220 ms, not at 120.
  for (const told of reconnected) told();
  vi.advanceTimersByTime(119);
  expect(callback).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(callback).toHaveBeenCalledTimes(1);

  tell('c');
  vi.advanceTimersByTime(200);
  tell('c');
  vi.advanceTimersByTime(400);
  expect(callback).toHaveBeenCalledTimes(2);
  // This comes 600 ms after the first `c` but 400 ms after the second, so it counts only because
  // an ignored repeat doesn't renew the half second.
  tell('c');
  vi.advanceTimersByTime(200);
  expect(callback).toHaveBeenCalledTimes(3);
});

test('changes without a pause are told all the same, until nobody follows', () => {
  const { callback, reconnected, end, tell } = follow();
  // Each event comes before the 120 ms pause is over. At 2900 ms only 100 of the 3000 are left, so
  // the call comes at 3000 ms; the next wait is still running when the loop ends at 4000.
  for (let at = 0; at < 40; at++) {
    tell(`account ${at}`);
    vi.advanceTimersByTime(100);
  }
  expect(callback).toHaveBeenCalledTimes(1);
  tell('last');
  end();
  vi.advanceTimersByTime(5000);
  expect(callback).toHaveBeenCalledTimes(1);
  expect(reconnected.size).toBe(0);
});
