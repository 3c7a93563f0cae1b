import type { ContentPart, WireMessage, WireToolCall } from '../llm/types.ts';
import { wordsAlone } from '../session/log.ts';
import { readSpillPointer } from '../toolWire/index.ts';
import { charactersIn, cutTexts, keepStart, MORE_MARKER_TOKENS } from '../window/cut.ts';
import { estimateTokens } from '../window/tokens.ts';

/** A part that would keep fewer tokens than this is left out. */
const MIN_PART_TOKENS = 20;
/** No text is cut any shorter: names and paths stay whole. */
const MIN_ARGUMENT_LENGTH = 200;

/**
 * Cuts the text of a message to about `maxTokens`; a message that fits is answered itself. What the model reads beside
 * somebody's words goes before any of these.
 */
export function truncateContent(message: WireMessage, maxTokens: number): WireMessage {
  const { content } = message;
  const alone = wordsAlone(message);
  if (alone && estimateTokens(textOf(content)) > maxTokens) return truncateContent(alone, maxTokens);
  if (Array.isArray(content)) return { ...message, content: truncateParts(content, maxTokens) };
  if (!content || estimateTokens(content) <= maxTokens) return message;
  return { ...message, content: keepStart(content, maxTokens - MORE_MARKER_TOKENS, { atBreak: true }) };
}

/**
 * Cuts the texts that an agent has written as arguments, such as a whole file, until its calls take about `maxTokens`:
 * it knows what it wrote.
 */
export function shortenCalls(message: WireMessage, maxTokens: number): WireMessage {
  const { tool_calls: calls = [] } = message;
  if (callTokens(calls) <= maxTokens) return message;
  const share = Math.floor(maxTokens / calls.length);
  const tool_calls = calls.map(call =>
    callTokens([call]) <= share
      ? call
      : {
          ...call,
          function: { ...call.function, arguments: shortenArguments(call.function.arguments, share) },
        },
  );
  return { ...message, tool_calls };
}

const callTokens = (calls: WireToolCall[]) =>
  calls.reduce((sum, call) => sum + estimateTokens(call.function.arguments), 0);

function shortenArguments(json: string, maxTokens: number): string {
  const note = (left: number) => `…[此处省略 ${left} 字，工具收到的是全文]`;
  const args = JSON.parse(json);
  let shorter = json;
  for (let length = charactersIn(maxTokens); length >= MIN_ARGUMENT_LENGTH; length = Math.floor(length / 2)) {
    shorter = JSON.stringify(cutTexts(args, length, note));
    if (estimateTokens(shorter) <= maxTokens) break;
  }
  return shorter;
}

/** What stands in the place of a large tool result that lies some way back. */
export function toolResultPlaceholder(content: WireMessage['content']): string {
  const text = typeof content === 'string' ? content : JSON.stringify(content ?? '');
  const pointer = readSpillPointer(text);
  return pointer
    ? `[旧工具结果已移除以节省上下文（原 ${pointer.characters} 字）；如需内容可用 read_file("${pointer.path}") 分段读取]`
    : `[旧工具结果已移除以节省上下文（原约 ${estimateTokens(text)} tokens）；如需内容请重新调用工具获取]`;
}

function textOf(content: WireMessage['content']): string {
  if (!Array.isArray(content)) return content ?? '';
  return content.map(part => (part.type === 'text' ? part.text : '')).join('\n');
}

function truncateParts(parts: ContentPart[], maxTokens: number): ContentPart[] {
  const kept: ContentPart[] = [];
  let total = 0;
  for (const part of parts) {
    if (part.type === 'text' && part.text) {
      const tokens = estimateTokens(part.text);
      const remaining = maxTokens - total;
      if (tokens > remaining) {
        if (remaining <= MIN_PART_TOKENS) return kept;
        return [...kept, { ...part, text: keepStart(part.text, remaining) }];
      }
      total += tokens;
    }
    kept.push(part);
  }
  return kept;
}
