import { type Allowance, countWakes } from '../../models/hooks.ts';
import type { Hook, TimeConfig } from '../../shared/records/hooks.ts';
import { MAX_WAKES_PER_DAY } from '../../shared/rules/limits.ts';

/** Null for the times of the day that people choose: those are few, and they count on them. */
export function allowanceOf({ type, config }: Hook): Allowance | null {
  const kind = type === 'event' ? type : (config as TimeConfig | null)?.kind;
  if (kind === 'once') return 'reminders';
  return kind === 'event' || kind === 'interval' ? 'events' : null;
}

const midnight = (now: Date, days = 0) => new Date(now.getFullYear(), now.getMonth(), now.getDate() + days);

/** Until when an agent isn't woken any more; null while it is. `underWay` has not been counted yet. */
export function restsUntil(agentId: string, allowance: Allowance, now: Date, underWay = 0): Date | null {
  const wakes = countWakes(agentId, allowance, midnight(now).toISOString()) + underWay;
  return wakes < MAX_WAKES_PER_DAY ? null : midnight(now, 1);
}
