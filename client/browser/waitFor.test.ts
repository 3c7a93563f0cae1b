/*
 * Tests waitFor with a fake clock and a made-up page, which consists of two functions: look tells
 * whether the condition is met, and readToken gives a text that differs when the page has changed.
 * Covered are how seldom it looks, how it ends, and which errors it outlives.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { WaitRequest } from '../../server/shared/records/browser.ts';
import { waitFor } from './waitFor.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const request = (more: Partial<WaitRequest>): WaitRequest => ({
  condition: 'text',
  timeout_ms: 10_000,
  stable_ms: 500,
  ...more,
});
const sleep = (ms: number) => new Promise(done => setTimeout(done, ms));
/**
 * Never aborted, so all waits can share it.
 */
const { signal } = new AbortController();

test('a page is looked at after its changes, and more rarely the longer a look stops it', async () => {
  let isThere = false;
  const looks: number[] = [];
  const startedAt = Date.now();
  const look = async () => {
    looks.push(Date.now() - startedAt);
    await sleep(300);
    return isThere;
  };
  // Changes just once, from 'true' to 'false' after 2000 ms.
  const readToken = async () => String(Date.now() < startedAt + 2000);
  const waiting = waitFor(request({}), signal, { look, readToken });
  await vi.advanceTimersByTimeAsync(4900);
  // The token stays the same here, so only a look without a noticed change can find it.
  isThere = true;
  await vi.advanceTimersByTimeAsync(5000);
  expect(await waiting).toEqual({ matched: true, timed_out: false });
  // At once, after the change, and once more in case that something else has changed.
  expect(looks).toHaveLength(3);
  expect(looks[1]).toBeLessThan(2300);
});

test('a page that never rests is told as that, and one between two pages is waited for', async () => {
  const look = async () => false;
  const restless = waitFor(request({ condition: 'stability', timeout_ms: 1000 }), signal, {
    look,
    // Holds the current time, so it differs whenever the clock has moved on and the page never
    // counts as stable.
    readToken: async () => `${Date.now()}|complete`,
  });
  await vi.advanceTimersByTimeAsync(1500);
  expect(await restless).toEqual({ matched: false, timed_out: true });

  let tries = 0;
  const resting = waitFor(request({ condition: 'stability' }), signal, {
    look,
    async readToken() {
      // Two reads fail as if the frame were being replaced, and the wait goes on; the error
      // further down ends it instead.
      tries++;
      if (tries < 3) throw new Error('Render frame was disposed');
      return '1|complete';
    },
  });
  await vi.advanceTimersByTimeAsync(2000);
  expect(await resting).toEqual({ matched: true, timed_out: false });
  await expect(
    waitFor(request({}), signal, { look, readToken: () => Promise.reject(new Error('No right')) }),
  ).rejects.toThrow('No right');
});
