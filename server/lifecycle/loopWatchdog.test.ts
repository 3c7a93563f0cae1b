/*
 * Drives the watchdog with a clock set by hand and compares its warnings word for word with the
 * tasks registered at each stall.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { enter, exit, start } from './loopWatchdog.ts';

afterEach(() => vi.useRealTimers());

test('names the heavy work that was running when the event loop stalled', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(process.memoryUsage, 'rss').mockReturnValue(2 ** 20);
  vi.useFakeTimers({ toFake: ['setInterval'] });
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0);
  const stall = (ms: number) => {
    // The 1000 is the regular interval, so the lag is exactly `ms`: 1500 stays below the threshold
    // of 2000 and gives no warning, 4000 gives one.
    clock.mockReturnValue(performance.now() + 1000 + ms);
    vi.advanceTimersByTime(1000);
  };
  start();
  enter('chat:agent-001');
  enter('crew:crew-1');
  stall(1500);
  stall(4000);
  exit('chat:agent-001');
  stall(4000);
  exit('crew:crew-1');
  stall(90_000);
  expect(warn.mock.calls.flat()).toEqual([
    '[watchdog] 事件循环漂移 4.0s，rss 1MB，进行中: chat:agent-001, crew:crew-1',
    '[watchdog] 事件循环漂移 4.0s，rss 1MB，进行中: crew:crew-1',
    '[watchdog] 事件循环漂移 90.0s，rss 1MB，进行中: (无登记任务)；>60s 大概率为系统休眠唤醒，非卡顿',
  ]);
});
