import type { ToolSchema, WireMessage } from '../llm/types.ts';
import type { SessionEvent } from '../session/types.ts';

/** The window of a model that nothing is known about. */
export const DEFAULT_CONTEXT_LIMIT = 128_000;

/** A model gets no larger result of a tool at once, however large its window is. */
export const MAX_RESULT_TOKENS = 32_000;

/** What every message costs beside its text. */
const MESSAGE_OVERHEAD = 4;
/** A picture costs the same whatever the size of its data. */
const IMAGE_PART_TOKENS = 4096;
/** What the largest really take: models make them smaller first. */
const PICTURE_TOKENS = 1600;

/**
 * How many tokens a text may take. There is no tokenizer: a Chinese character counts as one token and every
 * other code unit as three quarters of one, which errs on the high side.
 */
export function estimateTokens(text: string | null | undefined): number {
  if (!text) return 0;
  let chinese = 0;
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i);
    if (unit >= 0x4e00 && unit <= 0x9fff) chinese++;
  }
  return chinese + Math.floor((text.length - chinese) * 0.75);
}

/**
 * Remembers a figure for as long as its object lives. A request measures the same messages several times over,
 * and the next one most of them again.
 */
export function remembered<Measured extends object>(
  measure: (object: Measured) => number,
): (object: Measured) => number {
  const known = new WeakMap<Measured, number>();
  return object => {
    const found = known.get(object) ?? measure(object);
    known.set(object, found);
    return found;
  };
}

export const messageTokens = remembered(
  (message: WireMessage) =>
    MESSAGE_OVERHEAD +
    (message.role === 'system' && typeof message.content === 'string'
      ? proseTokens(message.content)
      : contentTokens(message.content)) +
    listTokens(message.tool_calls) +
    estimateTokens(message.reasoning_content),
);

export function totalMessageTokens(messages: WireMessage[]): number {
  return messages.reduce((sum, message) => sum + messageTokens(message), 0);
}

/**
 * What a request really takes: `messageTokens` counts English words three times too high, which would leave a small
 * window next to no conversation.
 */
export function requestTokens(messages: WireMessage[], tools?: ToolSchema[]): number {
  return messages.reduce((sum, message) => sum + spokenTokens(message), estimateToolsTokens(tools));
}

const spokenTokens = remembered((message: WireMessage) => {
  const { role, content } = message;
  const isText = role !== 'system' && typeof content === 'string';
  const pictures = Array.isArray(content) ? content.filter(part => part.type === 'image_url').length : 0;
  return (
    messageTokens(message) -
    (isText ? Math.floor(lettersOfWords(content) * OVERCOUNT) : 0) -
    pictures * (IMAGE_PART_TOKENS - PICTURE_TOKENS)
  );
});

/** Pictures of a user event are left out: they count once the event has become a message. */
export function eventTokens(event: SessionEvent): number {
  const tokens = MESSAGE_OVERHEAD + estimateTokens(event.content);
  if (event.type === 'user/message') return tokens + estimateTokens(event.beside);
  if (event.type !== 'assistant/message') return tokens;
  return tokens + listTokens(event.toolCalls) + estimateTokens(event.reasoning);
}

export function estimateToolsTokens(tools: ToolSchema[] | null | undefined): number {
  return tools ? toolsTokens(tools) : 0;
}

const toolsTokens = remembered((tools: ToolSchema[]) =>
  tools.length === 0 ? 0 : proseTokens(JSON.stringify(tools)),
);

/** Schemas and instructions are mostly English words, of which a token holds four characters and more. */
const TOKENS_PER_PROSE_CHARACTER = 0.3;

/** What would be left of a small window if our own words counted as much as those that nobody knows. */
function proseTokens(text: string): number {
  const chinese = text.match(/[\u4e00-\u9fff]/g)?.length ?? 0;
  return chinese + Math.floor((text.length - chinese) * TOKENS_PER_PROSE_CHARACTER);
}

const OVERCOUNT = 0.75 - TOKENS_PER_PROSE_CHARACTER;
/** Keys, hashes and packed data have longer ones, and take as many tokens as they are estimated at. */
const LONGEST_AVERAGE_WORD = 10;

/** How many letters, blanks and line ends a text holds if it consists of words. */
function lettersOfWords(text: string): number {
  const blanks = text.match(/\s+/g)?.length ?? 0;
  if (text.length > (blanks + 1) * LONGEST_AVERAGE_WORD) return 0;
  return text.replace(/[^a-z\s]+/gi, '').length;
}

function contentTokens(content: WireMessage['content']): number {
  if (!Array.isArray(content)) return estimateTokens(content);
  const texts = content.filter(part => part.type === 'text' && part.text);
  const images = content.filter(part => part.type === 'image_url');
  const text = texts.map(part => (part as { text: string }).text).join('\n');
  return estimateTokens(text) + images.length * IMAGE_PART_TOKENS;
}

function listTokens(list: object[] | null | undefined): number {
  return list?.length ? estimateTokens(JSON.stringify(list)) : 0;
}
