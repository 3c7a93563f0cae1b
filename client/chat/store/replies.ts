import type { ReplyEnd } from '../../../server/shared/records/chat.ts';
import { isSameAgent } from '../../../server/shared/rules/agentId.ts';
import type { Tasks } from './recentTasks.ts';
import { type ChatMessage, type ChatSession, isReply } from './records.ts';
import type { Sessions } from './sessions.ts';

/** Who speaks, and in which task. */
export interface Speaker {
  taskId: string | null;
  agentId: string | null;
  /** Known to the runtime, for agents that the page doesn't list. */
  agentName?: string | null;
  /** The job whose step they work on. */
  jobId?: string | null;
  /** When the backend told of it. */
  toldAt?: string;
}

export type Replies = ReturnType<typeof useReplies>;

/** The one reply of each speaker in each task, open while it is being written. */
export function useReplies({ append }: Sessions, nameOf: (id: string | null) => string, { stopped }: Tasks) {
  /**
   * An agent's own turn has one reply. In a crew, a speaker can have the word again in the same task, but not
   * when the user has stopped it: then only the last words of the reply are still to come.
   */
  const findReply = (session: ChatSession, { taskId, agentId }: Speaker): ChatMessage | undefined =>
    session.messages.findLast(
      message =>
        isReply(message) &&
        message.taskId === taskId &&
        isSameAgent(message.agentId, agentId) &&
        (message.isStreaming || session.type === 'p2p' || stopped.has(taskId)),
    );

  function openReply(session: ChatSession, speaker: Speaker): ChatMessage {
    const reply =
      findReply(session, speaker) ??
      appendReply(session, speaker, { isStreaming: !stopped.has(speaker.taskId) });
    reply.toldAt = speaker.toldAt;
    return reply;
  }

  function appendReply(session: ChatSession, speaker: Speaker, fields: Partial<ChatMessage>): ChatMessage {
    const { taskId, agentId, jobId, toldAt } = speaker;
    return append(session, {
      sender: speakerName(speaker),
      agentId: agentId ?? undefined,
      taskId: taskId ?? undefined,
      jobId: jobId ?? undefined,
      text: '',
      toldAt,
      isNew: true,
      ...fields,
    });
  }

  const speakerName = ({ agentName, agentId }: Speaker) => agentName || nameOf(agentId);

  return { findReply, openReply, appendReply, speakerName };
}

/** Nobody is waited for any longer who has not begun to speak, except one. */
export function dropUnspoken(session: ChatSession, expected?: ChatMessage): void {
  session.messages = session.messages.filter(
    message => message === expected || !message.isStreaming || hasWords(message),
  );
}

export const hasWords = ({ text, segments }: ChatMessage) => Boolean(text || segments?.length);

interface Closing {
  /** Without one, all replies end. */
  taskId?: string | null;
  /** Why they end before they are finished. */
  end?: ReplyEnd;
}

/** Ends what is still being written. */
export function closeReplies({ messages }: ChatSession, { taskId, end }: Closing = {}): void {
  const open = messages.filter(message => message.isStreaming && (!taskId || message.taskId === taskId));
  for (const message of open) Object.assign(message, { isStreaming: false, end });
}
