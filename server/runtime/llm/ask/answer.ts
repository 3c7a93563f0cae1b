import type { LlmStreamChunk, LlmUsage, ToolCall } from '../types.ts';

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
