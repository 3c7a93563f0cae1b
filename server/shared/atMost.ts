import { setTimeout as sleep } from 'node:timers/promises';

/** Waits until the work has settled, but no longer than this; it then goes on by itself. */
export async function atMost(timeoutMs: number, work: Promise<unknown>): Promise<void> {
  const waiting = new AbortController();
  const timeLimit = sleep(timeoutMs, null, { signal: waiting.signal }).catch(() => {});
  try {
    await Promise.race([work, timeLimit]);
  } finally {
    waiting.abort();
  }
}
