import { createHash } from 'node:crypto';
import type { ContentPart, WireMessage } from '../server/runtime/llm/types.ts';

// What some vendors don't take in the messages of a conversation.

export const hasReasoning = (messages: WireMessage[]): boolean =>
  messages.some(message => message.reasoning_content !== undefined);

export function withoutReasoning(messages: WireMessage[]): WireMessage[] {
  return messages.map(({ reasoning_content: _, ...message }) => message);
}

/**
 * What every vendor takes: one message of instructions, at the front, and no answer that holds neither words nor calls.
 * What the system says later goes as the user's.
 */
export function inCommonForm(messages: WireMessage[]): WireMessage[] {
  const told = messages.filter(message => message.role !== 'assistant' || isAnswer(message));
  const talkBegins = told.findIndex(({ role }) => role !== 'system');
  const talk = talkBegins < 0 ? [] : told.slice(talkBegins);
  const instructions = told.slice(0, told.length - talk.length);
  return [
    ...(instructions.length > 0 ? [instructions.reduce(join)] : []),
    ...talk.map(message => (message.role === 'system' ? { ...message, role: 'user' as const } : message)),
  ];
}

/**
 * The strictest order that a vendor asks for, made from the common form: user and model speak in turns, the user first
 * and last; the model also between a tool's result and what the user says. Ids of calls have nine letters and digits.
 */
export function inStrictOrder(messages: WireMessage[]): WireMessage[] {
  const noted: WireMessage = {
    role: 'assistant',
    content: 'Noted.',
    // Who wants reasoning wants it with every answer.
    ...(hasReasoning(messages) && { reasoning_content: 'Noted.' }),
  };
  const ordered: WireMessage[] = [];
  for (const message of messages.map(withShortIds)) {
    const before = ordered.at(-1);
    if (before?.role === message.role && message.role !== 'tool' && !before.tool_calls?.length) {
      ordered.splice(-1, 1, join(before, message));
      continue;
    }
    if (message.role === 'user' && before?.role === 'tool') ordered.push(noted);
    if (message.role === 'assistant' && (!before || before.role === 'system')) ordered.push(GO_ON);
    ordered.push(message);
  }
  return /user|tool/.test(ordered.at(-1)?.role ?? '') ? ordered : [...ordered, GO_ON];
}

/** Calls that were made together, one after the other, each with its result. */
export function withSingleCalls(messages: WireMessage[]): WireMessage[] {
  let calling: WireMessage | undefined;
  return messages.flatMap(message => {
    if (message.tool_calls?.length) {
      calling = message;
      return [];
    }
    if (message.role !== 'tool' || !calling) return [message];
    const asked = {
      ...calling,
      tool_calls: calling.tool_calls?.filter(({ id }) => id === message.tool_call_id),
    };
    calling = { ...calling, content: null };
    return [asked, message];
  });
}

const GO_ON: WireMessage = { role: 'user', content: 'Go on.' };

const isAnswer = ({ content, tool_calls: calls }: WireMessage): boolean =>
  Boolean(calls?.length) || partsOf(content).some(part => part.type !== 'text' || part.text.trim() !== '');

/** Both as one message, a blank line apart. The calls of the first would lose their results. */
function join(first: WireMessage, second: WireMessage): WireMessage {
  const thoughts = [first.reasoning_content, second.reasoning_content].filter(Boolean).join('\n\n');
  return {
    ...first,
    ...second,
    content: joinContents(first.content, second.content),
    ...(thoughts && { reasoning_content: thoughts }),
  };
}

function joinContents(first: WireMessage['content'], second: WireMessage['content']): WireMessage['content'] {
  if (!first?.length || !second?.length) return first?.length ? first : second;
  if (typeof first === 'string' && typeof second === 'string') return `${first}\n\n${second}`;
  const [earlier, later] = [partsOf(first), partsOf(second)];
  const [end, start] = [earlier.at(-1), later[0]];
  if (end?.type !== 'text' || start?.type !== 'text') return [...earlier, ...later];
  const meeting = { ...end, text: `${end.text}\n\n${start.text}` };
  return [...earlier.slice(0, -1), meeting, ...later.slice(1)];
}

const partsOf = (content: WireMessage['content']): ContentPart[] =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : (content ?? []);

function withShortIds(message: WireMessage): WireMessage {
  const { tool_calls: calls, tool_call_id: id } = message;
  if (calls) return { ...message, tool_calls: calls.map(call => ({ ...call, id: shortId(call.id) })) };
  return id === undefined ? message : { ...message, tool_call_id: shortId(id) };
}

function shortId(id: string): string {
  return /^[A-Za-z0-9]{9}$/.test(id) ? id : createHash('sha256').update(id).digest('hex').slice(0, 9);
}
