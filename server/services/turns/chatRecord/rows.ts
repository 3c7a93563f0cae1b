import { listOpeners } from '../../../models/chatNews.ts';
import { readRecord } from '../../../models/jsonColumns.ts';
import { detailsOf, segmentsOf, stepsOf } from '../../../models/messageParts.ts';
import type { MessageRow } from '../../../shared/records/chat.ts';
import { bare } from '../../../shared/rules/agentId.ts';

/** A turn as the history has it: what the agent said, below what it was told. */
export interface StoredTurn {
  reply: MessageRow;
  opener: MessageRow | undefined;
}

/**
 * The turns of an agent among the rows of its chat, apart from those whose tasks it knows: the user's own messages, which it
 * remembers by itself.
 */
export function readTurns(agentId: string, rows: MessageRow[], known: Set<string>): StoredTurn[] {
  const replies = rows.filter(row => isReplyOf(agentId, row));
  const openers = new Map(
    listOpeners(replies.map(({ task_id }) => task_id!)).map(row => [taskOf(row), row] as const),
  );
  const isRemembered = ({ task_id, job_id }: MessageRow) =>
    known.has(task_id!) || (!job_id && openers.get(task_id)?.from_agent === 'dashboard');
  return replies
    .filter(reply => !isRemembered(reply))
    .map(reply => ({ reply, opener: openers.get(reply.task_id) }));
}

export const isReplyOf = (agentId: string, { from_agent, type, task_id }: MessageRow): boolean =>
  from_agent === agentId && type === 'chat' && task_id !== null;

export const taskOf = (row: MessageRow): string | null => row.task_id ?? detailsOf(row).taskId ?? null;

interface Sent {
  /** The other agent; null for a notice to the user. */
  to: string | null;
  text: string;
}

/** What an agent has written to others while it worked. */
export function messagesIn(row: MessageRow): Sent[] {
  const calls = segmentsOf(row).filter(segment => segment.type === 'tool');
  const steps = calls.length > 0 ? [] : stepsOf(row);
  const all = [
    ...calls,
    ...steps.map(step => ({ ...step, params: readRecord<Record<string, unknown>>(step.params) })),
  ];
  return all.flatMap(({ name, ok, params }) => {
    const text = String(params?.content ?? '');
    if (!ok || !text) return [];
    if (name === 'notify_user') return { to: null, text };
    return name === 'send_agent_message' ? { to: bare(String(params?.agent_id)), text } : [];
  });
}
