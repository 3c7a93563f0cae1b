/*
 * Starts parts that behave well, fail, hang or come late, then stops them all on a fake clock.
 */
import { expect, test, vi } from 'vitest';
import { startPart, stopParts } from './parts.ts';

test('ends what has started in reverse order, whatever fails, hangs or is late', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  vi.useFakeTimers();
  const ended: string[] = [];
  const stopOf = (name: string) => () => void ended.push(name);
  await startPart('first', () => stopOf('first'));
  await startPart('failed', () => Promise.reject(new Error('no')));
  await startPart('hanging', () => () => new Promise(() => {}));
  await startPart('broken', () => () => Promise.reject(new Error('no')));
  const slow = Promise.withResolvers<() => void>();
  const late = startPart('late', () => slow.promise);
  await startPart('last', () => stopOf('last'));

  const stopped = stopParts();
  // The hanging part uses up the 8 seconds they all share. "first" comes after it with no time
  // left, yet its stop is still called.
  await vi.advanceTimersByTimeAsync(10_000);
  await stopped;
  // Only now has the late part started, after `stopParts` is done, so `startPart` has to end it
  // itself.
  slow.resolve(stopOf('late'));
  await late;
  expect(ended).toEqual(['last', 'first', 'late']);
  await expect(
    startPart('essential', () => Promise.reject(new Error('port taken')), { essential: true }),
  ).rejects.toThrow('port taken');
});
