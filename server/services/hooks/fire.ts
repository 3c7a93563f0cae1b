import { randomUUID } from 'node:crypto';
import { broadcast } from '../../events/sse.ts';
import { addFire, countWakes, type HookEvent, setFireTask } from '../../models/hooks.ts';
import type { Acceptance } from '../../shared/records/chat.ts';
import type { Hook, TimeConfig } from '../../shared/records/hooks.ts';
import { Refusal } from '../../shared/refusal.ts';
import type { TurnMessage } from '../turns/index.ts';
import { carry, type Wake } from './carriers.ts';
import { loadHooks } from './eventHooks.ts';
import { recordFailure } from './failures.ts';
import { failNodeFire, prepareNodeFire } from './nodeFire.ts';
import { changeTrigger, watchedNode } from './triggers.ts';
import { wakeMessage, wakeText } from './wakeMessage.ts';

export type Send = (agentId: string, message: TurnMessage) => Promise<Acceptance>;

interface Occasion {
  /** The moment of the check that found the trigger due, so that intervals don't drift. */
  at?: Date;
  cause?: HookEvent | null;
  /** The failed fire that this one repeats. */
  retryOf?: string | null;
}

/** Since midnight, by all its triggers together. */
const MAX_WAKES_PER_AGENT_PER_DAY = 50;

/**
 * The triggers whose agents are being told, with these agents: from before the message is sent, which raises events
 * by itself, until the time of the fire is stored.
 */
const firing = new Map<string, string>();

export const isFiring = (hookId: string): boolean => firing.has(hookId);

let send: Send;

/** Hands over how agents are told. */
export function sendThrough(theirs: Send): void {
  send = theirs;
}

/** Lets a fire take its time; nobody waits for it. */
export function startFire(hook: Hook, occasion: Occasion): void {
  fire(hook, occasion).catch(error => {
    if (!(error instanceof Refusal)) console.error('[HookEngine] fire 异常:', (error as Error).message);
  });
}

/** Wakes the agent of a trigger. A failure is logged and counted before it is thrown as a refusal. */
export async function fire(hook: Hook, occasion: Occasion = {}): Promise<Wake> {
  const { at = new Date(), cause = null, retryOf = null } = occasion;
  refuseWornOut(hook, at);
  const wake: Wake = { fireId: randomUUID(), hook, firedAt: at.toISOString(), taskId: null };
  firing.set(hook.id, hook.agentId);
  try {
    const text = wakeText(hook, cause);
    const nodeId = watchedNode(hook);
    if (nodeId) {
      const knowledge = await prepareNodeFire(wake, { nodeId, text, cause, retryOf });
      const ofNode = { deliveryMode: 'inter', acceptIntra: false, executionId: wake.fireId, nodeId } as const;
      await deliver(wake, { ...wakeMessage(hook, text + knowledge, wake.firedAt), ...ofNode });
      setFireTask(wake.fireId, wake.taskId!);
    } else {
      await deliver(wake, wakeMessage(hook, text, wake.firedAt));
      const { fireId: id, firedAt: fired_at, taskId: task_id } = wake;
      addFire({ id, hook_id: hook.id, fired_at, status: 'sent', task_id });
      loadHooks();
    }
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

function refuseWornOut({ id, agentId }: Hook, now: Date): void {
  const midnight = new Date(now.getFullYear(), now.getMonth(), now.getDate()).toISOString();
  const underWay = [...firing.values()].filter(other => other === agentId).length;
  if (countWakes(agentId, midnight) + underWay < MAX_WAKES_PER_AGENT_PER_DAY) return;
  const reason = `Agent ${agentId} 今日唤醒已达 ${MAX_WAKES_PER_AGENT_PER_DAY} 次上限`;
  console.warn(`[HookEngine] 触发器 ${id} 跳过：${reason}`);
  throw new Refusal(400, reason, { code: 'WAKE_QUOTA_EXCEEDED' });
}

async function deliver(wake: Wake, message: TurnMessage): Promise<void> {
  const { hook } = wake;
  try {
    const { taskId, deliveryMode } = await send(hook.agentId, {
      ...message,
      onIntraFallback: acceptance => carryOn(wake, acceptance.taskId),
    });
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
