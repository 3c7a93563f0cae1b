/**
 * The milliseconds until a stored time that was at most `longestMs` ahead when it was written. One that is further off
 * means that the clock was set back since: there is nothing to wait for.
 */
export function timeLeft(until: string | null | undefined, longestMs: number): number {
  const wait = Date.parse(until ?? '') - Date.now();
  return wait > 0 && wait <= longestMs ? wait : 0;
}
