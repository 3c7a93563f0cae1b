import type { Quote } from '../store/records.ts';

const SHOWN_LENGTH = 500;

/** What a message becomes when it answers a quoted one: the agent reads the whole quote, the chat shows its beginning. */
export function withQuote(text: string, { senderName, text: quoted }: Quote) {
  const lines = quoted.split('\n').map(line => `> ${line}`);
  return {
    quote: { senderName, text: quoted.slice(0, SHOWN_LENGTH) },
    actualMessage: `【引用 ${senderName} 的消息】\n${lines.join('\n')}\n\n${text}`,
  };
}
