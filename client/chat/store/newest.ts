import type { ChatMessage, ChatSession } from './records.ts';

/** As many as the history has after a reload. */
const KEPT = 50;

/** The page may stay open for weeks: older messages go, but for what the user is reading and what isn't finished. */
export function keepNewest(session: Pick<ChatSession, 'isReadUp'>, messages: ChatMessage[]): ChatMessage[] {
  const older = messages.length - KEPT;
  if (older <= 0 || session.isReadUp) return messages;
  return messages.filter(({ isStreaming, state }, at) => at >= older || isStreaming || state === 'waiting');
}
