/*
 * Keeps a trigger's count of failures in a row and pauses the trigger at the third. recordFailure
 * raises the stored count and forgetFailures sets it back to zero, so only failures since the last
 * reset add up.
 */
import { t } from '../../i18n/index.ts';
import { changeHook, getHook } from '../../models/hooks.ts';
import { notifyUser } from '../../models/notices.ts';
import { changeTrigger } from './triggers.ts';

const MAX_CONSECUTIVE_FAILURES = 3;
const MAX_ERROR_CHARS = 200;

/** Counts a wake that came to nothing. Several in a row pause the trigger, and the user hears of it once. */
export function recordFailure(hookId: string, message: string): void {
  const hook = getHook(hookId);
  if (!hook) return;
  const count = hook.consecutiveFailures + 1;
  // Counts 1 and 2 are only stored; 3 goes on to the pause. A trigger that is off already is
  // counted without a second notice.
  if (count < MAX_CONSECUTIVE_FAILURES || !hook.enabled) {
    changeHook(hookId, { consecutiveFailures: count, updatedAt: new Date().toISOString() });
    return;
  }
  changeTrigger(hookId, { consecutiveFailures: count, enabled: false, rests: true });
  const { description } = hook;
  const error = message.slice(0, MAX_ERROR_CHARS);
  notifyUser('hook_notice', t('hooks.circuitBreakerPaused', { description, count, error }));
  console.warn(`[HookEngine] 触发器 ${hookId} 连续失败 ${count} 次，已自动暂停`);
}

export function forgetFailures(hookId: string): void {
  if (getHook(hookId)?.consecutiveFailures) changeHook(hookId, { consecutiveFailures: 0 });
}
