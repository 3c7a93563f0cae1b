import type { TwinFact } from '../../../shared/records/twins.ts';
import { currentWorker } from '../../../shared/worker.ts';

/** What the agents and jobs that work for the team now have written themselves, by worker. */
const written = new Map<string, Set<string>>();

/** Notes from now on which facts a worker makes, until `forgetWorker`. */
export function followWorker(worker: string): ReadonlySet<string> {
  const factIds = new Set<string>();
  written.set(worker, factIds);
  return factIds;
}

export function forgetWorker(worker: string): void {
  written.delete(worker);
}

export function noteOwnWork({ factId }: TwinFact): void {
  written.get(currentWorker() ?? '')?.add(factId);
}
