import { t } from '../../i18n/index.ts';
import { type Allowance, listHooks } from '../../models/hooks.ts';
import { notifyOnce } from '../../models/notices.ts';
import { MAX_WAKES_PER_DAY } from '../../shared/rules/limits.ts';
import { localMinute } from '../../shared/rules/localTime.ts';
import { agentName } from '../../storage/personas/index.ts';
import { allowanceOf } from './quota.ts';
import { changeTrigger } from './triggers.ts';

/** Tells the user once a day that an agent isn't woken any more, and the pages when it will be. */
export function tellRest(agentId: string, allowance: Allowance, now: Date): void {
  const text = t(`hooks.limitReached.${allowance}`, { agent: agentName(agentId), count: MAX_WAKES_PER_DAY });
  if (!notifyOnce(`${allowance}-${agentId}-${localMinute(now).slice(0, 10)}`, 'hook_notice', text)) return;
  console.warn(`[HookEngine] Agent ${agentId} 今日唤醒已达 ${MAX_WAKES_PER_DAY} 次上限`);
  for (const hook of listHooks(agentId)) {
    if (hook.enabled && hook.type === 'time' && allowanceOf(hook) === allowance) changeTrigger(hook.id, {});
  }
}
