import { isSameAgent } from '../../shared/agentId.ts';
import { type ChatMessage, type ChatSession, isReply } from './records.ts';
import type { Sessions } from './sessions.ts';

/** Who speaks, and in which task. */
export interface Speaker {
  taskId: string | null;
  agentId: string | null;
  /** Known to the runtime, for agents that the page doesn't list. */
  agentName?: string | null;
}

export type Replies = ReturnType<typeof useReplies>;

/** The one reply of each speaker in each task, open while it is being written. */
export function useReplies({ append }: Sessions, nameOf: (id: string | null) => string) {
  /** In a crew, a speaker can have the word again in the same task; an agent's own turn has one reply. */
  const findReply = (session: ChatSession, { taskId, agentId }: Speaker): ChatMessage | undefined =>
    session.messages.findLast(
      message =>
        isReply(message) &&
        message.taskId === taskId &&
        isSameAgent(message.agentId, agentId) &&
        (message.isStreaming || session.type === 'p2p'),
    );

  function openReply(session: ChatSession, speaker: Speaker): ChatMessage {
    return findReply(session, speaker) ?? appendReply(session, speaker, { isStreaming: true });
  }

  function appendReply(session: ChatSession, speaker: Speaker, fields: Partial<ChatMessage>): ChatMessage {
    const { taskId, agentId, agentName } = speaker;
    return append(session, {
      sender: agentName || nameOf(agentId),
      agentId: agentId ?? undefined,
      taskId: taskId ?? undefined,
      text: '',
      ...fields,
    });
  }

  return { findReply, openReply, appendReply };
}

/** Ends what is still being written, or only what belongs to one task. */
export function closeReplies({ messages }: ChatSession, taskId?: string | null): void {
  for (const message of messages) {
    if (message.isStreaming && (!taskId || message.taskId === taskId)) message.isStreaming = false;
  }
}
