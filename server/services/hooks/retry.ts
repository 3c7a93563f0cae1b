/*
 * Sends a failed fire once more. The checks run from the trigger to the fire to its stored event,
 * and fire gets that event as cause, with the old id as retryOf.
 */
import { getRetryableFire, type HookEvent } from '../../models/hooks.ts';
import { readRecord } from '../../models/jsonColumns.ts';
import { Refusal } from '../../shared/refusal.ts';
import { fire } from './fire.ts';
import { requireTrigger, watchedNode } from './triggers.ts';

/** Repeats a fire that never reached its agent, with the event that had caused it. That can be done once. */
export async function retryFire(hookId: string, fireId: string): Promise<{ fireId: string; taskId: string }> {
  const hook = requireTrigger(hookId, 'NOT_FOUND');
  if (!hook.enabled) {
    throw new Refusal(400, '请先恢复触发器，再重试这次失败', { code: 'HOOK_PAUSED' });
  }
  const failed = getRetryableFire(hookId, fireId);
  if (!failed) throw notRetryable('这次记录不可重试，或已经存在重试记录');
  const cause = readRecord<HookEvent>(failed.event_json);
  if (!cause || !hook.config) throw notRetryable('原触发事件或触发器配置已损坏，无法重试');
  // Strict on both sides: for a trigger that watches no node, watchedNode gives null, and the
  // failed fire must then have null for its node, too.
  if (watchedNode(hook) !== failed.node_id) throw notRetryable('这次记录不属于当前地图值守');
  const wake = await fire(hook, { cause, retryOf: fireId });
  return { fireId: wake.fireId, taskId: wake.taskId! };
}

const notRetryable = (reason: string): Refusal => new Refusal(400, reason, { code: 'NOT_RETRYABLE' });
