import type { ChatMessage, ChatSession } from './records.ts';

/**
 * As many as the history has after a reload: of the user's own talk or notices, of what jobs tell of their steps, and of questions
 * that chat platforms have brought.
 */
const KEPT = 50;
const KEPT_QUESTIONS = 25;

/** The page may stay open for weeks: older messages go, but for what the user is reading and what isn't finished. */
export function keepNewest(session: Pick<ChatSession, 'isReadUp'>, messages: ChatMessage[]): ChatMessage[] {
  if (messages.length <= KEPT || session.isReadUp) return messages;
  const isQuestion = ({ kind }: ChatMessage) => kind === 'connector_message';
  const questions = messages.filter(isQuestion);
  const tasks = new Set(questions.map(({ taskId }) => taskId));
  const isBrought = (message: ChatMessage) =>
    isQuestion(message) || (message.taskId !== undefined && tasks.has(message.taskId));
  const own = messages.filter(message => !isBrought(message) && !message.isStepNews).slice(-KEPT);
  const since = own.length < KEPT ? 0 : messages.indexOf(own[0]!);
  const ofSteps = messages.slice(since).filter(({ isStepNews }) => isStepNews);
  const left = new Set(questions.slice(-KEPT_QUESTIONS).map(({ taskId }) => taskId));
  const kept = new Set([...own, ...ofSteps.slice(-KEPT), ...questions.slice(-KEPT_QUESTIONS)]);
  return messages.filter(
    message =>
      kept.has(message) ||
      (message.taskId !== undefined && left.has(message.taskId)) ||
      message.isStreaming ||
      message.state === 'waiting',
  );
}
