/*
 * Reads, changes and deletes triggers. Writes share one order: first the model, then loadHooks,
 * then the broadcast to the clients; changeTrigger does so for changes and remove for deletions.
 * Hooks given out carry their next fire, except those from requireTrigger, which are as stored.
 */
import { broadcast } from '../../events/sse.ts';
import {
  changeHook,
  deleteHooks,
  forgetSpentWakes,
  getHook,
  type HookChanges,
  listHooks,
  listNodeHooks,
} from '../../models/hooks.ts';
import type { Hook } from '../../shared/records/hooks.ts';
import { Refusal } from '../../shared/refusal.ts';
import { bare } from '../../shared/rules/agentId.ts';
import { loadHooks } from './eventHooks.ts';
import { withNextFire } from './nextFire.ts';
import { DELIVERY_MODE_FAULT, isDeliveryMode } from './register.ts';

/** The newest first; of every agent when none is named. */
export const listTriggers = (agentId?: string): Hook[] =>
  listHooks(agentId ? bare(agentId) : null).map(withNextFire);

export function getTrigger(id: string): Hook | null {
  const hook = getHook(id);
  return hook && withNextFire(hook);
}

export function requireTrigger(id: string, code?: string): Hook {
  const hook = getHook(id);
  if (!hook) throw new Refusal(404, 'trigger not found', { code });
  return hook;
}

export function pauseTrigger(id: string): void {
  requireTrigger(id);
  changeTrigger(id, { enabled: false });
}

export function updateDeliveryMode(id: string, deliveryMode: unknown): Hook {
  if (!isDeliveryMode(deliveryMode)) {
    throw new Refusal(400, DELIVERY_MODE_FAULT, { code: 'INVALID_DELIVERY_MODE' });
  }
  if (watchedNode(requireTrigger(id, 'NOT_FOUND')) && deliveryMode === 'intra') {
    throw new Refusal(400, '地图值守触发器使用独立知识执行快照，只能轮间投送', {
      code: 'MAP_REQUIRES_INTER',
    });
  }
  // requireTrigger has just found it and nothing is awaited in between, hence no check for null.
  return changeTrigger(id, { deliveryMode })!;
}

export function deleteTrigger(id: string): void {
  remove([requireTrigger(id)]);
}

export function removeAgentHooks(agentId: string): void {
  const hooks = listHooks(agentId);
  if (hooks.length > 0) {
    console.log(`[HookEngine] Agent ${agentId} 删除，级联清理 ${hooks.length} 个触发器`);
    remove(hooks);
  }
  // Also for an agent without triggers: wakes are booked on the agent, so they can outlast the
  // triggers that used them.
  forgetSpentWakes(agentId);
}

export const removeNodeHooks = (nodeId: string): void => remove(listNodeHooks(nodeId));

/** The node of the business map for which a trigger watches a table; null for triggers that agents register. */
export function watchedNode({ type, config, origin }: Hook): string | null {
  const isTableWatch =
    type === 'event' && config !== null && 'event' in config && config.event === 'table_updated';
  // An origin of "auto:n7" on a table watch gives "n7"; the same origin on a time trigger gives
  // null, as does "manual" on a table watch.
  return (isTableWatch && /^(?:auto|suggested):(.+)$/.exec(origin)?.[1]) || null;
}

/** Changes a trigger and tells the clients; answers null when it is gone meanwhile. */
export function changeTrigger(id: string, changes: HookChanges): Hook | null {
  // The changes come last, so they may bring an updatedAt of their own. Even an empty object
  // renews the stamp and tells the clients, which tellRest relies on.
  const changed = changeHook(id, { updatedAt: new Date().toISOString(), ...changes });
  if (!changed) return null;
  loadHooks();
  const hook = withNextFire(changed);
  broadcast('hook_updated', { hook });
  return hook;
}

function remove(hooks: Hook[]): void {
  deleteHooks(hooks);
  loadHooks();
  for (const { id, agentId } of hooks) broadcast('hook_deleted', { hookId: id, agentId });
}
