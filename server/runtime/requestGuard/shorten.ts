import type { ContentPart, WireMessage } from '../llm/types.ts';
import { readSpillPointer } from '../toolWire/index.ts';
import { keepStart, MORE_MARKER_TOKENS } from '../window/cut.ts';
import { estimateTokens } from '../window/tokens.ts';

/** A part that would keep fewer tokens than this is left out. */
const MIN_PART_TOKENS = 20;

/** Cuts the text of a message to about `maxTokens`; a message that fits is answered itself. */
export function truncateContent(message: WireMessage, maxTokens: number): WireMessage {
  const { content } = message;
  if (Array.isArray(content)) return { ...message, content: truncateParts(content, maxTokens) };
  if (!content || estimateTokens(content) <= maxTokens) return message;
  return { ...message, content: keepStart(content, maxTokens - MORE_MARKER_TOKENS, { atBreak: true }) };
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
        if (remaining <= MIN_PART_TOKENS) return kept;
        return [...kept, { ...part, text: keepStart(part.text, remaining) }];
      }
      total += tokens;
    }
    kept.push(part);
  }
  return kept;
}
