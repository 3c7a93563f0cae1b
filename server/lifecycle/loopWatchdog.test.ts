import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { enter, exit, lagWarning, start } from './loopWatchdog.ts';

test('names the heavy work that was running when the event loop stalled', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  start(10, 50);
  enter('chat:agent-001');
  enter('crew:crew-1');
  exit('crew:crew-1');
  await sleep(30);
  for (const end = performance.now() + 120; performance.now() < end; );
  await sleep(30);
  expect(warn).toHaveBeenCalledOnce();
  expect(warn.mock.calls[0]![0]).toMatch(
    /^\[watchdog\] 事件循环漂移 0\.\ds，rss \d+MB，进行中: chat:agent-001$/,
  );
});

test('takes a very long stall for a sleeping computer', () => {
  expect(lagWarning(90_000, 2 ** 20, [])).toBe(
    '[watchdog] 事件循环漂移 90.0s，rss 1MB，进行中: (无登记任务)；>60s 大概率为系统休眠唤醒，非卡顿',
  );
});
