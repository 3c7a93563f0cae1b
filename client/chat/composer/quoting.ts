import type { Quote } from '../store/records.ts';

const SHOWN_LENGTH = 500;
/** The backend takes no longer message. */
const MAX_LENGTH = 10_000;

/**
 * What a message becomes when it answers a quoted one: the agent reads as much of the quote as a message can
 * hold, the chat shows its beginning.
 */
export function withQuote(text: string, { senderName, text: quoted }: Quote) {
  const compose = (lines: string) => `【引用 ${senderName} 的消息】\n${lines}\n\n${text}`;
  const lines = `> ${quoted.replaceAll('\n', '\n> ')}`;
  const excess = compose(lines).length - MAX_LENGTH;
  return {
    quote: { senderName, text: quoted.slice(0, SHOWN_LENGTH) },
    actualMessage: compose(excess > 0 ? `${lines.slice(0, -excess - 1)}…` : lines),
  };
}
