import { t } from '../../i18n/index.ts';
import { hasWaitingEvents, keepEvent, listWaitingEvents } from '../../models/hookEvents.ts';
import { changeHook, listEnabledHooks, listFires } from '../../models/hooks.ts';
import { notifyOnce } from '../../models/notices.ts';
import type { Hook, TimeConfig } from '../../shared/records/hooks.ts';
import { localMinute } from '../../shared/rules/localTime.ts';
import { DUE, type Due } from './doneBefore.ts';
import { isWornOut, startFire } from './fire.ts';
import { allowanceOf } from './quota.ts';
import { checkTime, momentOf } from './schedule.ts';
import { changeTrigger } from './triggers.ts';

/** Fires what is due in this minute. What was missed is not made up for. */
export function checkTimeTriggers(now: Date): void {
  for (const hook of listEnabledHooks('time')) {
    try {
      check(hook, now);
    } catch (error) {
      console.error(`[HookEngine] 时间触发器 ${hook.id} 检查异常:`, (error as Error).message);
    }
  }
}

function check(hook: Hook, now: Date): void {
  const finding = checkTime(hook, now, () => listFires(hook.id).map(fire => fire.fired_at));
  const allowance = allowanceOf(hook);
  // A reminder that has had to wait comes by itself as soon as it can.
  if (allowance === 'reminders' && finding.state !== 'not due' && hasWaitingEvents(hook.id)) return;
  switch (finding.state) {
    case 'due':
      if (allowance !== 'events') {
        // Cut off, it comes again: nobody else would write the report of this evening.
        const data: Due = { at: now.toISOString() };
        keepEvent(hook.id, { event: DUE, data }, { subject: DUE });
        if (!isWornOut(hook, now)) startFire(hook, { at: now, heard: listWaitingEvents(hook.id) });
      } else if (isWornOut(hook, now)) changeHook(hook.id, { lastFiredAt: now.toISOString() });
      else startFire(hook, { at: now });
      break;
    case 'expired':
      tellMissed(hook);
      changeTrigger(hook.id, { enabled: false });
      console.log(
        `[HookEngine] 一次性触发器 ${hook.id} 过点未发（停机错过），已标记过期：${hook.description}`,
      );
      break;
    case 'missed':
      changeHook(hook.id, { lastFiredAt: finding.lastFiredAt, updatedAt: now.toISOString() });
      break;
    case 'not due':
  }
}

/** The agent may have promised it to the user. */
function tellMissed({ id, description, config }: Hook): void {
  const { at } = config as Extract<TimeConfig, { kind: 'once' }>;
  const time = localMinute(new Date(momentOf(at))).replace('T', ' ');
  notifyOnce(`missed-${id}`, 'hook_notice', t('hooks.missed', { description, time }));
}
