import type { LlmStreamChunk, LlmUsage, ToolCall } from '../llm/types.ts';
import { raise, type Turn } from './state.ts';

/** A model's answer as far as it has arrived. */
export interface ModelAnswer {
  text: string;
  reasoning: string;
  toolCalls: ToolCall[];
  finishReason: string | null;
  usage: LlmUsage | null;
}

export const emptyAnswer = (): ModelAnswer => ({
  text: '',
  reasoning: '',
  toolCalls: [],
  finishReason: null,
  usage: null,
});

export const hasOutput = ({ text, reasoning }: ModelAnswer): boolean => Boolean(text.trim() || reasoning);

/** Adds each chunk to `answer` as it comes, so that a broken stream leaves what it had brought. */
export async function gather(
  stream: AsyncIterable<LlmStreamChunk>,
  answer: ModelAnswer,
  onChunk?: (chunk: LlmStreamChunk) => void,
): Promise<void> {
  for await (const chunk of stream) {
    switch (chunk.type) {
      case 'content':
        answer.text += chunk.text;
        break;
      case 'reasoning':
        answer.reasoning += chunk.text;
        break;
      case 'tool_call_pending':
        break;
      case 'tool_calls':
        answer.toolCalls = chunk.toolCalls;
        break;
      case 'done':
        answer.finishReason = chunk.finishReason;
        answer.usage = chunk.usage;
        break;
      default:
        chunk satisfies never;
    }
    onChunk?.(chunk);
  }
}

/** Tells the turn's listeners what the model is writing. */
export function showChunk(turn: Turn, chunk: LlmStreamChunk): void {
  if (chunk.type === 'content') raise(turn, 'agent/chunk', { text: chunk.text });
  else if (chunk.type === 'reasoning') {
    turn.thinking += chunk.text;
    raise(turn, 'agent/reasoning-chunk', { text: chunk.text });
  } else if (chunk.type === 'tool_call_pending') raise(turn, 'agent/tool-pending', { name: chunk.name });
}
