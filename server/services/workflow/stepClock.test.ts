import { expect, test } from 'vitest';
import { advance } from './stepClock.ts';

test.each([
  ['was worked on all the time', 0, 60],
  ['was begun since the last look', 160, 40],
  ['waits for its agent', null, 0],
])('a step that %s', (_, since, worked) => {
  const seconds = (count: number) => count * 1000;
  const clock = { workedMs: seconds(100), lookedAt: seconds(140) };
  expect(advance(clock, since && seconds(since), seconds(200))).toEqual({
    workedMs: seconds(100 + worked),
    lookedAt: seconds(200),
  });
});

test('a night of sleep counts as a moment', () => {
  const { workedMs } = advance({ workedMs: 0, lookedAt: 0 }, 0, 8 * 3_600_000);
  expect(workedMs).toBeLessThan(120_000);
});
