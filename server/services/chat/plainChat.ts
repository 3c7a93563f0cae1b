import { findQuestion } from '../../models/messageLog.ts';
import {
  append,
  appendWaiting,
  enterWaiting,
  listActiveEvents,
  listWaiting,
  noteEnding,
} from '../../runtime/conversation/index.ts';
import type { RunningReply } from '../../shared/records/chat.ts';
import { prepareChat, type TurnMessage, userEvent } from '../turns/index.ts';

/**
 * Enters an accepted message into the agent's conversation, where it waits for its turn: the turns before it must not
 * read it yet, but the agent will, whatever happens to the backend or the turn.
 */
export function recordPlainUser(
  agentId: string,
  message: Pick<TurnMessage, 'content' | 'imagePaths' | 'messageId' | 'contextResetAt'>,
): void {
  prepareChat({ agentId, resetAt: message.contextResetAt ?? null }, message.messageId);
  appendWaiting(agentId, userEvent(message));
}

/** After a kill, the agents remember what they were saying and what they were still to hear. */
export function restoreConversations(cutReplies: RunningReply[]): void {
  const cutOff = { type: 'cut-off', at: new Date().toISOString() } as const;
  for (const reply of cutReplies) {
    const question = reply.crewId ? null : findQuestion(reply.taskId);
    if (!question) continue;
    rememberCutReply(reply);
    noteEnding(question, { ...cutOff, ...(reply.segments.length > 0 && { isBegun: true }) });
  }
  for (const { agentId, eventId } of listWaiting()) {
    enterWaiting(agentId, eventId);
    noteEnding(eventId, cutOff);
  }
}

/** What a turn says is kept step by step: only its last words are missing. */
function rememberCutReply({ agentId, segments }: RunningReply): void {
  const last = segments.at(-1);
  if (last?.type !== 'text') return;
  const known = listActiveEvents({ agentId }).at(-1);
  if (known?.type === 'assistant/message' && known.content?.startsWith(last.text)) return;
  append(agentId, { type: 'assistant/message', content: last.text });
}
