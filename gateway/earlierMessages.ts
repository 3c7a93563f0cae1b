import { createHash } from 'node:crypto';
import type { WireMessage } from '../server/runtime/llm/types.ts';

// What some vendors don't take in the messages of a conversation.

export const hasReasoning = (messages: WireMessage[]): boolean =>
  messages.some(message => message.reasoning_content !== undefined);

export function withoutReasoning(messages: WireMessage[]): WireMessage[] {
  return messages.map(({ reasoning_content: _, ...message }) => message);
}

/**
 * The strictest order that a vendor asks for: instructions only at the beginning, the model's own words between a
 * tool's result and what the user says, and neither empty nor last; ids of calls have nine letters and digits.
 */
export function inStrictOrder(messages: WireMessage[]): WireMessage[] {
  const talkBegins = messages.findIndex(({ role }) => role !== 'system');
  const ordered: WireMessage[] = [];
  for (const [index, message] of messages.entries()) {
    if (message.role === 'assistant' && !message.tool_calls?.length && !message.content?.length) continue;
    const isNotice = message.role === 'system' && index > talkBegins;
    const next: WireMessage = isNotice ? { ...message, role: 'user' } : withShortIds(message);
    if (next.role === 'user' && ordered.at(-1)?.role === 'tool') {
      ordered.push({ role: 'assistant', content: 'Noted.' });
    }
    ordered.push(next);
  }
  if (ordered.at(-1)?.role === 'assistant') ordered.push({ role: 'user', content: 'Go on.' });
  return ordered;
}

function withShortIds(message: WireMessage): WireMessage {
  const { tool_calls: calls, tool_call_id: id } = message;
  if (calls) return { ...message, tool_calls: calls.map(call => ({ ...call, id: shortId(call.id) })) };
  return id === undefined ? message : { ...message, tool_call_id: shortId(id) };
}

function shortId(id: string): string {
  return /^[A-Za-z0-9]{9}$/.test(id) ? id : createHash('sha256').update(id).digest('hex').slice(0, 9);
}
