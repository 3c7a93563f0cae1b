/*
 * Adds the time of the next fire to a copy of a trigger, counting wakes only for enabled time
 * triggers with a daily allowance.
 */
import type { Hook } from '../../shared/records/hooks.ts';
import { allowanceOf, restsUntil } from './quota.ts';
import { computeNextFire } from './schedule.ts';

/** As the page and agents see a trigger. */
export function withNextFire(hook: Hook): Hook {
  const now = new Date();
  const allowance = hook.enabled && hook.type === 'time' && allowanceOf(hook);
  return {
    ...hook,
    nextFireAt: computeNextFire(hook, now, allowance ? restsUntil(hook.agentId, allowance, now) : null),
  };
}
