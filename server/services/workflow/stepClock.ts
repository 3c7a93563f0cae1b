/** Longer than the pauses between two looks, unless the computer has slept. */
const LONGEST_STRETCH_MS = 90_000;

/** How long a step has been worked on, in all of its turns. */
export interface StepClock {
  workedMs: number;
  /** When that was reckoned, as `performance.now()` tells it. */
  lookedAt: number;
}

/** Adds what has passed since the last look; `since` is null while nobody works on the step. */
export function advance({ workedMs, lookedAt }: StepClock, since: number | null, now: number): StepClock {
  const passed = since === null ? 0 : now - Math.max(since, lookedAt);
  return { workedMs: workedMs + Math.min(passed, LONGEST_STRETCH_MS), lookedAt: now };
}
