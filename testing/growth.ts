const LONGER = 8;

/**
 * How many times longer `work` takes with eight times as much: about eight times, unless it goes over all of it again and
 * again. What counts is the time of the processor, as others may keep the machine busy.
 */
export function growthOf(work: (size: number) => unknown, size: number): number {
  const [some, more] = [size, size * LONGER].map(each =>
    Math.min(...Array.from({ length: 3 }, () => processorTime(() => work(each)))),
  );
  // Less than a millisecond says nothing.
  return more! / Math.max(some!, 1000);
}

/** More than this is no chance: work that goes over everything for each part takes 64 times longer. */
export const STEADY = LONGER * 3;

/** In microseconds. */
function processorTime(work: () => unknown): number {
  const before = process.cpuUsage();
  work();
  const { user, system } = process.cpuUsage(before);
  return user + system;
}
