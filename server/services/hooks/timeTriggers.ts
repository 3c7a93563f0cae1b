import { keepEvent, listWaitingEvents } from '../../models/hookEvents.ts';
import { changeHook, listEnabledHooks } from '../../models/hooks.ts';
import type { Hook } from '../../shared/records/hooks.ts';
import { DUE, type Due } from './doneBefore.ts';
import { isWornOut, startFire } from './fire.ts';
import { isLimited } from './quota.ts';
import { checkTime } from './schedule.ts';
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
  const finding = checkTime(hook, now);
  switch (finding.state) {
    case 'due':
      if (!isLimited(hook)) {
        // Cut off, it comes again: nobody else would write the report of this evening.
        const data: Due = { at: now.toISOString() };
        keepEvent(hook.id, { event: DUE, data }, { subject: DUE });
        startFire(hook, { at: now, heard: listWaitingEvents(hook.id) });
      } else if (isWornOut(hook, now)) changeHook(hook.id, { lastFiredAt: now.toISOString() });
      else startFire(hook, { at: now });
      break;
    case 'expired':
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
