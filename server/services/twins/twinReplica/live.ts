/*
 * Runs one loop for each open business that syncs, waits three seconds and starts over until its
 * signal aborts; starting all again leaves loops that already run alone.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { identity } from '../identity.ts';
import { beginLoop, endAllLoops } from './loops.ts';
import { ignore, syncTwin } from './sync.ts';
import { listTwins, requireTwin } from './twins.ts';

const PERIOD_MS = 3000;

/** Keeps a business in step with the company from now on. */
function startTwin(twinId: string): void {
  if (requireTwin(twinId).accessState === 'revoked' || !identity()) return;
  beginLoop(twinId, async signal => {
    while (!signal.aborted) {
      await syncTwin(twinId).catch(ignore);
      // An abort rejects this wait at once, so an ended loop doesn't sit out its period.
      await wait(PERIOD_MS, undefined, { signal, ref: false }).catch(ignore);
    }
  });
}

export function startAll(): void {
  for (const { id } of listTwins()) startTwin(id);
}

export const stopAll = endAllLoops;
