import { randomUUID } from 'node:crypto';
import type { HookEvent } from '../../models/hooks.ts';
import type { Hook } from '../../shared/records/hooks.ts';
import { writeWake } from '../../shared/rules/messages/agentPrompts.ts';
import type { TurnMessage } from '../turns/index.ts';

/** A large event would fill the model's window. */
const MAX_EVENT_CHARS = 1500;

/** What the agent reads when it is woken. */
export function wakeText({ id, description, instruction }: Hook, cause: HookEvent | null): string {
  const wake = { trigger: description, task: instruction };
  if (!cause) return writeWake(wake, id);
  const data = JSON.stringify(cause.data, null, 2);
  const excerpt = data.length > MAX_EVENT_CHARS ? `${data.slice(0, MAX_EVENT_CHARS)}\n…(truncated)` : data;
  return writeWake({ ...wake, event: cause.event, data: excerpt }, id);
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
