/** What ends the exchange that goes on for each open business. */
const loops = new Map<string, AbortController>();

/** Begins one unless there is one already; `work` goes on until its signal. */
export function beginLoop(twinId: string, work: (signal: AbortSignal) => Promise<void>): void {
  if (loops.has(twinId)) return;
  const ending = new AbortController();
  loops.set(twinId, ending);
  void work(ending.signal);
}

export function endLoop(twinId: string): void {
  loops.get(twinId)?.abort();
  loops.delete(twinId);
}

export function endAllLoops(): void {
  for (const twinId of [...loops.keys()]) endLoop(twinId);
}
