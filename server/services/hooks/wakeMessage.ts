import { randomUUID } from 'node:crypto';
import type { HeardEvent } from '../../models/hookEvents.ts';
import type { Hook } from '../../shared/records/hooks.ts';
import { writeWake } from '../../shared/rules/messages/agentPrompts.ts';
import type { TurnMessage } from '../turns/index.ts';
import { describeDone, describeLateness } from './doneBefore.ts';
import type { News } from './news.ts';

/** What the agent reads when it is woken for what its trigger has heard. */
export function wakeText(
  { id, description, instruction }: Hook,
  news: News | null,
  heard: HeardEvent[],
): string {
  const past = { done: describeDone(heard), dueAt: describeLateness(heard) };
  return writeWake({ trigger: description, task: instruction, ...news }, id, past);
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
