import type { WeixinTask } from './records.ts';

/** In UTF-16 units; the service takes no longer text. */
const MAX_LENGTH = 3000;

export const contentOf = (reply: WeixinTask['reply']): string =>
  typeof reply === 'string' ? reply : (reply?.content ?? '');

/** Cuts a reply into parts that the service takes, and that give the whole again; never within a character. */
export function splitReply(text: string): string[] {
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
