import type { Quote } from '../../../server/shared/records/chat.ts';
import { MAX_MESSAGE_LENGTH, quoteMessage } from '../../../server/shared/rules/messages/chatMessage.ts';

const SHOWN_LENGTH = 500;

/**
 * What a message becomes when it answers a quoted one: the agent reads as much of the quote as a message can
 * hold, the chat shows its beginning.
 */
export function withQuote(text: string, { senderName, text: quoted }: Quote) {
  const lines = `> ${quoted.replaceAll('\n', '\n> ')}`;
  const whole = quoteMessage(senderName, lines, text);
  const excess = whole.length - MAX_MESSAGE_LENGTH;
  return {
    quote: { senderName, text: quoted.slice(0, SHOWN_LENGTH) },
    actualMessage: excess > 0 ? quoteMessage(senderName, `${lines.slice(0, -excess - 1)}…`, text) : whole,
  };
}
