import { randomUUID } from 'node:crypto';
import { broadcast } from '../../events/sse.ts';
import { dropEvents, type HeardEvent, returnEvents, takeEvents } from '../../models/hookEvents.ts';
import { addFire, addSpentWake, type HookEvent, setFireTask } from '../../models/hooks.ts';
import { keepTrying } from '../../models/keepTrying.ts';
import type { Acceptance } from '../../shared/records/chat.ts';
import type { Hook, TimeConfig } from '../../shared/records/hooks.ts';
import { Refusal } from '../../shared/refusal.ts';
import { MAX_WAKES_PER_DAY } from '../../shared/rules/limits.ts';
import { followTrail, joinTrail } from '../../shared/triggerTrail.ts';
import type { TurnMessage } from '../turns/index.ts';
import { carry, type Wake } from './carriers.ts';
import { loadHooks } from './eventHooks.ts';
import { recordFailure } from './failures.ts';
import { type News, tellEvent } from './news.ts';
import { failNodeFire, prepareNodeFire } from './nodeFire.ts';
import { allowanceOf, restsUntil } from './quota.ts';
import { tellRest } from './rest.ts';
import { changeTrigger, watchedNode } from './triggers.ts';
import { wakeMessage, wakeText } from './wakeMessage.ts';

export type Send = (agentId: string, message: TurnMessage) => Promise<Acceptance>;

interface Occasion {
  /** The moment of the check that found the trigger due, so that intervals don't drift. */
  at?: Date;
  /** What has waited for the fire, */
  heard?: HeardEvent[];
  /** in words for the agent. */
  news?: News | null;
  /** Agents on duty at a node are told one change of their table. */
  cause?: HookEvent | null;
  /** The failed fire that this one repeats. */
  retryOf?: string | null;
}

/**
 * The triggers whose agents are being told: from before the message is sent, which raises events by itself, until the time
 * of the fire is stored.
 */
const firing = new Map<string, Hook>();

export const isFiring = (hookId: string): boolean => firing.has(hookId);

let send: Send | null = null;

/** Hands over how agents are told; null while nobody can be. */
export function sendThrough(theirs: Send | null): void {
  send = theirs;
}

export const canTell = (): boolean => send !== null;

/** Lets a fire take its time; nobody waits for it. */
export function startFire(hook: Hook, occasion: Occasion): void {
  fire(hook, occasion).catch(error => {
    if (!(error instanceof Refusal)) console.error('[HookEngine] fire 异常:', (error as Error).message);
  });
}

/** Wakes the agent of a trigger. A failure is logged and counted before it is thrown as a refusal. */
export async function fire(hook: Hook, occasion: Occasion = {}): Promise<Wake> {
  const {
    at = new Date(),
    heard = [],
    cause = null,
    news = cause && tellEvent(cause),
    retryOf = null,
  } = occasion;
  refuseWornOut(hook, at);
  const wake: Wake = { fireId: randomUUID(), hook, firedAt: at.toISOString(), taskId: null, isOwn: true };
  firing.set(hook.id, hook);
  const triggers = new Set(heard.flatMap(event => event.triggers)).difference(new Set([hook.id]));
  try {
    takeEvents(wake.fireId, heard);
    const text = wakeText(hook, news, heard);
    const nodeId = watchedNode(hook);
    if (nodeId) {
      const knowledge = await prepareNodeFire(wake, { nodeId, text, cause, retryOf });
      const ofNode = { deliveryMode: 'inter', acceptIntra: false, executionId: wake.fireId, nodeId } as const;
      await deliver(wake, { ...wakeMessage(hook, text + knowledge, wake.firedAt), ...ofNode }, triggers);
      setFireTask(wake.fireId, wake.taskId!);
    } else {
      await deliver(wake, wakeMessage(hook, text, wake.firedAt), triggers);
      const { fireId: id, firedAt: fired_at, taskId: task_id } = wake;
      const isKept = addFire({ id, hook_id: hook.id, fired_at, status: 'sent', task_id });
      if (!isKept) addSpentWake(hook.agentId, allowanceOf(hook), fired_at);
      loadHooks();
    }
  } catch (error) {
    // A fire at a node stays, and can be repeated.
    if (watchedNode(hook)) keepTrying(() => dropEvents(wake.fireId));
    else if (!wake.taskId) keepTrying(() => returnEvents(wake.fireId));
    throw error;
  } finally {
    firing.delete(hook.id);
  }
  if ((hook.config as TimeConfig).kind === 'once') {
    changeTrigger(hook.id, { enabled: false, updatedAt: wake.firedAt });
  }
  announce(wake);
  console.log(
    `[HookEngine] 触发：${hook.description} (${hook.id}) → agent=${hook.agentId} task=${wake.taskId}`,
  );
  return wake;
}

/** Whether the agent of a trigger has been woken too often today; the user is told once. */
export function isWornOut(hook: Hook, now: Date): boolean {
  const { agentId } = hook;
  const allowance = allowanceOf(hook);
  if (!allowance) return false;
  const isAlike = (other: Hook) => other.agentId === agentId && allowanceOf(other) === allowance;
  if (!restsUntil(agentId, allowance, now, [...firing.values()].filter(isAlike).length)) return false;
  tellRest(agentId, allowance, now);
  return true;
}

function refuseWornOut(hook: Hook, now: Date): void {
  if (!isWornOut(hook, now)) return;
  const reason = `Agent ${hook.agentId} 今日唤醒已达 ${MAX_WAKES_PER_DAY} 次上限`;
  throw new Refusal(400, reason, { code: 'WAKE_QUOTA_EXCEEDED' });
}

async function deliver(wake: Wake, message: TurnMessage, triggers: Set<string>): Promise<void> {
  const { hook } = wake;
  try {
    const trail = { triggers: [...triggers, hook.id], isJob: false };
    const { taskId, deliveryMode } = await followTrail(trail, () =>
      send!(hook.agentId, {
        ...message,
        onRead: () => joinTrail(hook.id),
        onIntraFallback: acceptance => carryOn(wake, acceptance.taskId),
      }),
    );
    // The turn that took the message may have given it back already.
    if (!wake.taskId) carry(wake, taskId, { isOwn: deliveryMode === 'inter' });
  } catch (error) {
    const { message: reason } = error as Error;
    console.warn(`[HookEngine] 触发器 ${hook.id} 唤醒注入失败:`, reason);
    if (watchedNode(hook)) throw failNodeFire(wake, reason, 'HOOK_SEND_FAILED');
    recordFailure(hook.id, reason);
    throw new Refusal(400, reason, { code: 'HOOK_SEND_FAILED' });
  }
}

/** The turn that had taken the message ended without reading it, and a turn of its own carries it now. */
function carryOn(wake: Wake, taskId: string): void {
  carry(wake, taskId, { isOwn: true });
  // A fire that is not stored yet is announced with this turn anyway.
  if (setFireTask(wake.fireId, taskId)) announce(wake);
}

const announce = ({ fireId, hook, firedAt, taskId }: Wake): void =>
  broadcast('hook_fired', {
    hookId: hook.id,
    fireId,
    agentId: hook.agentId,
    taskId,
    firedAt,
    description: hook.description,
    status: 'sent',
    error: null,
  });
