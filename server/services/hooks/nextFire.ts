import type { Hook } from '../../shared/records/hooks.ts';
import { isLimited, restsUntil } from './quota.ts';
import { computeNextFire } from './schedule.ts';

/** As the page and agents see a trigger. */
export function withNextFire(hook: Hook): Hook {
  const now = new Date();
  const isInterval = hook.enabled && hook.type === 'time' && isLimited(hook);
  return {
    ...hook,
    nextFireAt: computeNextFire(hook, now, isInterval ? restsUntil(hook.agentId, now) : null),
  };
}
