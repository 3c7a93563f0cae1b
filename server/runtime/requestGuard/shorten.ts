import type { ContentPart, WireMessage } from '../llm/types.ts';
import { readSpillPointer } from '../toolWire/index.ts';
import { estimateTokens } from '../window/tokens.ts';

const CUT_MARKER = '\n\n[...内容过长，已截断...]';
const CUT_MARKER_TOKENS = 15;
/** From the best place to stop reading to the worst. */
const DELIMITERS = ['\n\n', '\n', '。', '. ', '；', ';', '，', ','];
/** A cut moves back to a delimiter only when it loses less than the rest of the text. */
const DELIMITER_SNAP = 0.7;
/** A part that would keep fewer tokens than this is left out. */
const MIN_PART_TOKENS = 20;

/** Cuts the text of a message to about `maxTokens`; a message that fits is answered itself. */
export function truncateContent(message: WireMessage, maxTokens: number): WireMessage {
  const { content } = message;
  if (Array.isArray(content)) return { ...message, content: truncateParts(content, maxTokens) };
  if (!content || estimateTokens(content) <= maxTokens) return message;
  const kept = content.slice(0, codeUnits(Math.max(0, maxTokens - CUT_MARKER_TOKENS)));
  return { ...message, content: snapToDelimiter(kept) + CUT_MARKER };
}

/** What stands in the place of a large tool result that lies some way back. */
export function toolResultPlaceholder(content: WireMessage['content']): string {
  const text = typeof content === 'string' ? content : JSON.stringify(content ?? '');
  const pointer = readSpillPointer(text);
  return pointer
    ? `[旧工具结果已移除以节省上下文（原 ${pointer.characters} 字）；如需内容可用 read_file("${pointer.path}") 分段读取]`
    : `[旧工具结果已移除以节省上下文（原约 ${estimateTokens(text)} tokens）；如需内容请重新调用工具获取]`;
}

function truncateParts(parts: ContentPart[], maxTokens: number): ContentPart[] {
  const kept: ContentPart[] = [];
  let total = 0;
  for (const part of parts) {
    if (part.type === 'text' && part.text) {
      const tokens = estimateTokens(part.text);
      const remaining = maxTokens - total;
      if (tokens > remaining) {
        const text = part.text.slice(0, codeUnits(remaining)) + CUT_MARKER;
        return remaining > MIN_PART_TOKENS ? [...kept, { ...part, text }] : kept;
      }
      total += tokens;
    }
    kept.push(part);
  }
  return kept;
}

function codeUnits(tokens: number): number {
  return Math.max(1, Math.floor((tokens * 4) / 3));
}

function snapToDelimiter(text: string): string {
  for (const delimiter of DELIMITERS) {
    const position = text.lastIndexOf(delimiter);
    if (position > text.length * DELIMITER_SNAP) return text.slice(0, position);
  }
  return text;
}
