const LONGER = 8;

/** More than this is no chance: work that goes over everything for each part takes 64 times longer. */
export const STEADY = LONGER * 3;

/**
 * How many times longer `work` takes with eight times as much: about eight times, unless it goes over all of it again and
 * again. What counts is the time of the processor, as others may keep the machine busy. They also slow the work itself
 * down, but never speed it up: so the fastest of a few rounds tells, and of some more when that seems too long.
 */
export function growthOf(work: (size: number) => unknown, size: number): number {
  let [some, more] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  // Some machines count this time in steps of 4 ms.
  const growth = () => more / Math.max(some, 5000);
  for (let round = 0; round < 3 || (round < 12 && growth() >= STEADY); round++) {
    some = Math.min(some, processorTime(work, size));
    more = Math.min(more, processorTime(work, size * LONGER));
  }
  return growth();
}

/** In microseconds, without what the threads do that clean up and compile beside it. */
function processorTime(work: (size: number) => unknown, size: number): number {
  const before = process.threadCpuUsage();
  work(size);
  const { user, system } = process.threadCpuUsage(before);
  return user + system;
}
