import { hasFutureTimes, settleFutureTimes } from '../models/futureTimes.ts';
import type { Stop } from './parts.ts';

const INTERVAL_MS = 1000;
/** Clocks are also set right by a moment now and then. */
const TOLERANCE_MS = 5000;

/** Deals with a clock that was ahead and was set back, before this start or from now on. */
export function watchClock(): Stop {
  if (hasFutureTimes()) settleFutureTimes();
  let lead = Date.now() - performance.now();
  const timer = setInterval(() => {
    const before = lead;
    lead = Date.now() - performance.now();
    if (before - lead > TOLERANCE_MS) settleFutureTimes();
  }, INTERVAL_MS);
  timer.unref();
  return () => clearInterval(timer);
}
