import type { ContentPart, WireMessage } from '../../server/runtime/llm/types.ts';
import type { CallOrigins } from './callOrigins.ts';
import type { Prompt, PromptMessage } from './libraries.ts';

type Assistant = Extract<PromptMessage, { role: 'assistant' }>;
type User = Extract<PromptMessage, { role: 'user' }>;

/** A vendor charges a tenth for what a request has in common with the one before, if it was told to keep it. */
const KEEP = { anthropic: { cacheControl: { type: 'ephemeral' } } };

/** Brings the messages of the chat-completions protocol into the form that the vendors' libraries take. */
export function toPrompt(messages: WireMessage[], origins: CallOrigins): Prompt {
  const toolNames = new Map<string | undefined, string>();
  for (const call of messages.flatMap(message => message.tool_calls ?? [])) {
    toolNames.set(call.id, call.function.name);
  }
  const talkBegins = messages.findIndex(({ role }) => role !== 'system');
  const prompt = messages.map((message, index): PromptMessage => {
    if (message.role === 'assistant') return assistantMessage(message, origins);
    if (message.role === 'tool')
      return toolMessage(message, toolNames.get(message.tool_call_id) ?? 'unknown');
    // These vendors take instructions only before the conversation.
    if (message.role === 'system' && index < talkBegins) return { role: 'system', content: textOf(message) };
    return { role: 'user', content: contentParts(message).map(userPart) };
  });
  const filled = betweenUsers(joinSteps(prompt.filter(({ content }) => content.length > 0)));
  const last = { system: filled.findLastIndex(({ role }) => role === 'system'), talk: filled.length - 1 };
  return filled.map((message, index) =>
    index === last.system || index === last.talk ? { ...message, providerOptions: KEEP } : message,
  );
}

/** A vendor refuses a step for good whose results don't come back together. */
function joinSteps(prompt: Prompt): Prompt {
  const joined: Prompt = [];
  for (const message of prompt) {
    const last = joined.at(-1);
    if (message.role === 'tool' && last?.role === 'tool') last.content.push(...message.content);
    else joined.push(message);
  }
  return joined;
}

/**
 * These vendors refuse a conversation that begins with the model's words, as one does whose earlier part was
 * summarised, and take its last words for the beginning of the answer, even when a notice came after them.
 */
function betweenUsers(prompt: Prompt): Prompt {
  const goOn: User = { role: 'user', content: [{ type: 'text', text: 'Go on.' }] };
  const start = prompt.findIndex(({ role }) => role !== 'system');
  return [
    ...prompt.slice(0, start),
    ...(prompt[start]?.role === 'assistant' ? [goOn] : []),
    ...prompt.slice(start),
    ...(prompt.at(-1)?.role === 'assistant' ? [goOn] : []),
  ];
}

/** Vendors refuse parts without text. */
function contentParts({ content }: WireMessage): ContentPart[] {
  const parts: ContentPart[] =
    typeof content === 'string' ? [{ type: 'text', text: content }] : (content ?? []);
  return parts.filter(part => part.type !== 'text' || part.text.trim() !== '');
}

function textOf(message: WireMessage): string {
  return contentParts(message)
    .map(part => (part.type === 'text' ? part.text : ''))
    .join('\n');
}

function userPart(part: ContentPart): User['content'][number] {
  if (part.type === 'text') return { type: 'text', text: part.text };
  const { url } = part.image_url;
  const [, mediaType, data] = /^data:([^;,]+);base64,(.*)$/s.exec(url) ?? [];
  return mediaType && data
    ? { type: 'file', mediaType, data: { type: 'data', data } }
    : { type: 'file', mediaType: 'image/jpeg', data: { type: 'url', url: new URL(url) } };
}

function assistantMessage(message: WireMessage, origins: CallOrigins): Assistant {
  const calls = (message.tool_calls ?? []).map(call => ({ call, origin: origins.find(call.id) }));
  return {
    role: 'assistant',
    content: [
      ...calls.flatMap(({ origin }) => origin?.thoughts ?? []),
      ...contentParts(message).map(part => ({
        type: 'text' as const,
        text: (part as { text: string }).text,
      })),
      ...calls.map(({ call, origin }) => ({
        type: 'tool-call' as const,
        toolCallId: safeId(call.id),
        toolName: call.function.name,
        input: parseArguments(call.function.arguments),
        providerOptions: origin?.signature,
      })),
    ],
  };
}

function toolMessage(message: WireMessage, toolName: string): PromptMessage {
  const output = { type: 'text' as const, value: textOf(message) };
  return {
    role: 'tool',
    content: [{ type: 'tool-result', toolCallId: safeId(message.tool_call_id ?? ''), toolName, output }],
  };
}

/** Ids that other vendors gave may hold characters that these refuse. */
const safeId = (id: string) => id.replace(/[^\w-]/g, '_');

function parseArguments(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return {};
  }
}
