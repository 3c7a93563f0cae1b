const MINUTE_MS = 60_000;

/**
 * Calls `check` now and then as each minute begins, with the time of that moment, until the returned function is
 * called. A minute that the computer sleeps through is left out, and none is ever checked twice.
 */
export function everyMinute(check: (now: Date) => void): () => void {
  let timer: NodeJS.Timeout;
  let lastMinute = Number.NEGATIVE_INFINITY;

  const tick = () => {
    const now = new Date();
    const minute = Math.floor(now.getTime() / MINUTE_MS);
    // Armed anew each time, the checks don't drift, whatever happens to the clock.
    timer = setTimeout(tick, MINUTE_MS - (now.getTime() % MINUTE_MS));
    timer.unref();
    // Timers can be a moment early.
    if (minute === lastMinute) return;
    lastMinute = minute;
    try {
      check(now);
    } catch (error) {
      // Such as a full disk. The next minute comes all the same.
      console.error('[Clock] What was due could not be done:', error);
    }
  };
  tick();
  return () => clearTimeout(timer);
}
