/*
 * Estimates the bytes of a request's JSON body and reduces the messages while they exceed a limit.
 * Each pass drops one turn or shortens the last message, then measures again. The limit is a goal,
 * not a promise: after the last pass, or once nothing more can be reduced, the list goes back as
 * it stands.
 */
import type { ToolSchema, WireMessage } from '../llm/types.ts';
import { remembered } from '../window/tokens.ts';
import { groupMessagesIntoTurns, isSystemTurn } from './messageWindow.ts';
import { truncateContent } from './shorten.ts';

const MAX_REDUCTIONS = 8;
/** A shorter last message is not cut any further. */
const MIN_CUT_LENGTH = 200;

/** Drops the oldest turns, then cuts the last message, until the request's body is small enough. */
export function guardLlmRequestBytes(
  messages: WireMessage[],
  tools: ToolSchema[],
  byteLimit: number,
): WireMessage[] {
  let current = messages;
  for (let n = 0; n < MAX_REDUCTIONS && estimateRequestBytes(current, tools) > byteLimit; n++) {
    const reduced = reduce(current);
    if (!reduced) break;
    current = reduced;
  }
  // A cut last message leaves the count unchanged, so only dropped turns are logged.
  if (current.length < messages.length) {
    console.log(
      `[agentLoop] The request was too large: ${messages.length - current.length} older messages left out`,
    );
  }
  return current;
}

/** A picture's data is left out: it has its price in tokens, and one photo would push out every older turn. */
export function estimateRequestBytes(messages: WireMessage[], tools: ToolSchema[]): number {
  // Three messages are joined by two commas; an empty list has none.
  const commas = Math.max(0, messages.length - 1);
  return (
    messages.reduce((sum, message) => sum + messageBytes(message), FRAME_BYTES + commas) + listBytes(tools)
  );
}

const FRAME_BYTES = Buffer.byteLength('{"model":"gpt-4o","messages":[],"tools":}');
const messageBytes = remembered((message: WireMessage) => jsonBytes(withoutPictureData(message)));
const listBytes = remembered((tools: ToolSchema[]) => jsonBytes(tools));
const jsonBytes = (value: object) => Buffer.byteLength(JSON.stringify(value));

function reduce(messages: WireMessage[]): WireMessage[] | null {
  const turns = groupMessagesIntoTurns(messages);
  const [oldest, ...rest] = turns.filter(turn => !isSystemTurn(turn));
  // System turns move to the front and are kept, as is the newest other turn.
  if (rest.length > 0) return [...turns.filter(isSystemTurn), ...rest].flat();

  const last = messages.at(-1);
  if (!oldest || typeof last?.content !== 'string' || last.content.length <= MIN_CUT_LENGTH) return null;
  // A length of 1000 gives a cap of 600; 201 would give 120, so 128 holds.
  const cap = Math.max(128, Math.floor(last.content.length * 0.6));
  const shorter = truncateContent(last, cap);
  // The same object back means that nothing was cut; null then ends the loop.
  return shorter === last ? null : [...messages.slice(0, -1), shorter];
}

function withoutPictureData(message: WireMessage): WireMessage {
  if (!Array.isArray(message.content)) return message;
  // Works on copies, as the request itself still needs the pictures; other addresses count in
  // full.
  const content = message.content.map(part =>
    part.type === 'image_url' && part.image_url.url.startsWith('data:')
      ? { ...part, image_url: { ...part.image_url, url: '' } }
      : part,
  );
  return { ...message, content };
}
