import type { TurnMeta } from '../session/types.ts';
import { hasRoomFor } from './request.ts';
import { spillLargeToolResult } from './spill.ts';
import { append, raise, type Turn } from './state.ts';
import type { InboxMessage } from './types.ts';

// What reaches a turn while it runs: messages in its inbox, and the results of its sub-agents.

/**
 * Moves the waiting messages into the log; answers how many. One that doesn't fit beside what the turn has done waits for
 * a turn of its own: here it would cost the user a reply that may be finished.
 */
export function drainInbox(turn: Turn): number {
  const consume = (message: InboxMessage, deliveryId: string) => {
    if (!hasRoomFor(turn, message.modelContent ?? message.content)) return false;
    log(turn, message, deliveryId);
    raise(turn, 'agent/notification-consumed', { deliveryId });
    return true;
  };
  let count = 0;
  while (turn.options.inbox?.drain(consume)) count++;
  return count;
}

function log(turn: Turn, { content, modelContent, display }: InboxMessage, id: string): void {
  const notification = display && { id, ...display };
  append(turn, {
    type: 'system/message',
    content: modelContent ?? content,
    ...(notification && { notification }),
  });
}

/** Whom a turn's sub-agents belong to. */
export function parentOf(meta: TurnMeta = {}): [agentId: string, taskId: string] | null {
  const { speakerId, agentId, taskId } = meta;
  const parent = speakerId || agentId;
  return parent && taskId ? [parent, taskId] : null;
}

/** Waits for the turn's sub-agents; answers whether there was anything to wait for or to read. */
export async function joinSubagents(turn: Turn): Promise<boolean> {
  const { subagents, signal, toolMeta } = turn.options;
  const parent = parentOf(toolMeta);
  if (!subagents || !parent) return false;
  const id = `wait-${parent[1]}`;
  const { joined, results } = await subagents.join(...parent, {
    signal,
    onWait: count => raise(turn, 'agent/subagent-progress', { subagent: { id, status: 'waiting', count } }),
  });
  if (!joined || signal?.aborted) return false;
  const room = Math.floor(turn.contextLimit / 2 / results.length);
  for (const { deliveryId, display, ...result } of results) {
    const content = await spillLargeToolResult(result.modelContent ?? result.content, {
      toolName: 'subagent',
      sessionId: turn.sessionId,
      step: turn.step,
      room,
    });
    log(turn, { content, display }, deliveryId);
    if (display) {
      const notification = { id: deliveryId, ...display, content, pending: false };
      raise(turn, 'agent/notification', { notification });
    }
    raise(turn, 'agent/notification-consumed', { deliveryId });
  }
  raise(turn, 'agent/subagent-progress', { subagent: { id, status: 'joined' } });
  return true;
}
