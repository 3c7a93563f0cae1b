import { sendText } from './api.ts';
import type { WeixinCredentials, WeixinTask } from './records.ts';

/** In UTF-16 units; the service takes no longer text. */
const MAX_LENGTH = 3000;

export const contentOf = (reply: WeixinTask['reply']): string =>
  typeof reply === 'string' ? reply : (reply?.content ?? '');

interface Reply {
  to: string;
  text: string;
  /** The same whenever this reply is sent: the service knows each part by its id. */
  prefix: string;
  /** The ids of the parts that have arrived. */
  sent: readonly string[];
  contextToken: () => string;
  onSent: (clientId: string) => void;
}

/** Sends the parts of a reply that have not arrived, in order. */
export async function sendReply(credentials: WeixinCredentials, reply: Reply): Promise<void> {
  const { to, prefix, sent, contextToken, onSent } = reply;
  for (const [index, text] of splitReply(reply.text).entries()) {
    const clientId = `${prefix}:${index}`;
    if (sent.includes(clientId)) continue;
    await sendText(credentials, { to, text, contextToken: contextToken(), clientId });
    onSent(clientId);
  }
}

/** Parts that give the whole again; never cut within a character. */
function splitReply(text: string): string[] {
  const parts: string[] = [];
  for (let start = 0; start < text.length; ) {
    const end = start + MAX_LENGTH;
    const isWithinPair = end < text.length && /[\uD800-\uDBFF]/.test(text[end - 1]!);
    const cut = isWithinPair ? end - 1 : end;
    parts.push(text.slice(start, cut));
    start = cut;
  }
  return parts;
}
