import type { QueueRecord } from './records.ts';

const LINE_BREAK = /\r\n|[\n\v\f\r\u0085\u2028\u2029]/;

/**
 * What an agent reads of a message. In a group it begins with who speaks, and none of its other lines can look as if somebody
 * else did.
 */
export function spokenText({ text, isGroup, senderId, senderName }: QueueRecord): string {
  const speaker = senderName && senderId ? `${senderName} (${senderId})` : senderName || senderId;
  if (!isGroup || !speaker) return text;
  return `${speaker.replace(/\s+/g, ' ')}: ${text.split(LINE_BREAK).join('\n  ')}`;
}
