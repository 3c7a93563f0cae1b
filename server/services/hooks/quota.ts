import { countWakes } from '../../models/hooks.ts';
import type { Hook, TimeConfig } from '../../shared/records/hooks.ts';
import { MAX_WAKES_PER_DAY } from '../../shared/rules/limits.ts';

/** The times that people choose are few, and they count on them. */
export const isLimited = ({ type, config }: Hook): boolean =>
  type === 'event' || (config as TimeConfig | null)?.kind === 'interval';

const midnight = (now: Date, days = 0) => new Date(now.getFullYear(), now.getMonth(), now.getDate() + days);

/** Until when no event and no interval wakes an agent any more; null while they do. `underWay` has not been counted yet. */
export function restsUntil(agentId: string, now: Date, underWay = 0): Date | null {
  const wakes = countWakes(agentId, midnight(now).toISOString()) + underWay;
  return wakes < MAX_WAKES_PER_DAY ? null : midnight(now, 1);
}
