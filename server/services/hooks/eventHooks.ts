import { listHearingHooks } from '../../models/hooks.ts';
import { afterCommit } from '../../shared/afterCommit.ts';
import type { EventConfig, Hook } from '../../shared/records/hooks.ts';

/** The triggers that hear each live event: nearly all events are of no interest to any. */
let byEvent = new Map<string, Hook[]>();

/** To be called after every change in the table; one that is undone with its transaction never counts. */
export function loadHooks(): void {
  afterCommit(() => {
    const hooks = listHearingHooks().filter(({ config }) => config !== null);
    byEvent = Map.groupBy(hooks, ({ config }) => (config as EventConfig).event);
  });
}

/** The list stays as it is while somebody walks over it, whatever changes meanwhile. */
export const hooksWaitingFor = (event: string): Hook[] => byEvent.get(event) ?? [];

export const countEventHooks = (): number => [...byEvent.values()].flat().length;
