import { randomUUID } from 'node:crypto';
import type { HookEvent } from '../../models/hooks.ts';
import type { Hook } from '../../shared/records/hooks.ts';
import type { TurnMessage } from '../turns/index.ts';

/** A large event would fill the model's window. */
const MAX_EVENT_CHARS = 1500;

/** What the agent reads when it is woken. */
export function wakeText({ id, description, instruction }: Hook, cause: HookEvent | null): string {
  const parts = [
    `[本回合由钩子「${description}」自动唤醒（hookId: ${id}）。注意：不要在本回合注册与该触发器相同的触发器，避免循环。]`,
    instruction,
  ];
  if (cause) {
    const data = JSON.stringify(cause.data, null, 2);
    const excerpt = data.length > MAX_EVENT_CHARS ? `${data.slice(0, MAX_EVENT_CHARS)}\n…(truncated)` : data;
    parts.push(`[触发事件] ${cause.event}\n${excerpt}`);
  }
  return parts.join('\n\n');
}

/** A wake never interrupts the agent: it joins the running turn, or waits until the agent is free. */
export function wakeMessage(
  { agentId, description, instruction, deliveryMode }: Hook,
  content: string,
  timestamp: string,
): TurnMessage {
  return {
    type: 'hook',
    content,
    modelContent: content,
    display: { kind: 'trigger', fromName: description, text: instruction, timestamp },
    inter: { id: randomUUID(), type: 'hook', from: 'hook', to: agentId, content, timestamp },
    deliveryMode,
    acceptIntra: deliveryMode === 'intra',
    preempt: false,
  };
}
