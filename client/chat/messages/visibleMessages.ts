import { isSameAgent } from '../../../server/shared/rules/agentId.ts';
import { isModelFault } from '../../../server/shared/rules/messages/replyEnd.ts';
import { type ChatMessage, isReply } from '../store/records.ts';

const SEND = 'send_agent_message';

/**
 * The messages that are worth a row. When an agent writes to another one, the reply in which it did so stands
 * for the separate note of that, whichever came first.
 */
export function visibleMessages(messages: ChatMessage[]): ChatMessage[] {
  const visible: ChatMessage[] = [];
  for (const message of withAnswers(messages)) {
    if (!hasContent(message)) continue;
    if (isPlainNote(message)) {
      if (!isReplyThatSent(visible.at(-1), message.agentFrom)) visible.push(message);
      continue;
    }
    const isNoteOfIt = ({ agentFrom }: ChatMessage) => isSameAgent(agentFrom, message.agentId);
    const note = isReplyThatSent(message, message.agentId)
      ? visible.findLastIndex(earlier => isPlainNote(earlier) && isNoteOfIt(earlier))
      : -1;
    if (note < 0) visible.push(message);
    else visible[note] = message;
  }
  return visible;
}

/** Puts what somebody on a chat platform has asked above its answer, as many may have asked since. */
function withAnswers(messages: ChatMessage[]): ChatMessage[] {
  const isQuestion = ({ kind }: ChatMessage) => kind === 'connector_message';
  const questions = new Map(
    messages.flatMap(message => (isQuestion(message) && message.taskId ? [[message.taskId, message]] : [])),
  );
  if (questions.size === 0) return messages;
  const answers = new Map<string, ChatMessage>();
  for (const message of messages) {
    const { taskId = '' } = message;
    if (!isQuestion(message) && questions.has(taskId) && !answers.has(taskId)) answers.set(taskId, message);
  }
  return messages.flatMap(message => {
    const { taskId = '' } = message;
    if (isQuestion(message)) return answers.has(taskId) ? [] : [message];
    return answers.get(taskId) === message ? [questions.get(taskId)!, message] : [message];
  });
}

function hasContent({ sender, isStreaming, end, text, segments, steps }: ChatMessage): boolean {
  if (sender === 'user' || sender === 'system' || isStreaming) return true;
  if (isModelFault(end)) return true;
  return Boolean(text.trim() || segments?.length || steps?.length);
}

/** An agent's message to another one, as a row of its own. */
function isPlainNote({ kind, steps, segments }: ChatMessage): boolean {
  return kind === 'agent_msg' && !steps?.length && !segments?.some(({ type }) => type === 'tool');
}

function isReplyThatSent(message: ChatMessage | undefined, agentId: string | undefined): boolean {
  if (!message || !isReply(message) || !isSameAgent(message.agentId, agentId)) return false;
  const { segments, steps } = message;
  return Boolean(
    segments?.some(segment => segment.type === 'tool' && segment.name === SEND) ||
      steps?.some(({ name }) => name === SEND),
  );
}
