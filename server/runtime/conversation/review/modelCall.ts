import { setTimeout as sleep } from 'node:timers/promises';
import type { ToolSchema, WireMessage } from '../../llm/types.ts';
import { toolResultPlaceholder } from '../../requestGuard/index.ts';
import { normalizeToolCalls } from '../../toolWire/index.ts';
import { emptyAnswer, gather, type ModelAnswer } from '../../turn/answer.ts';
import { LLM_RETRY_DELAYS } from '../../turn/modelCall.ts';
import { fitReasoning, needsReasoning } from '../../turn/reasoningContract.ts';
import { isRetryableStreamError } from '../../turn/retryable.ts';
import { findTextToolCalls } from '../../turn/textToolCalls.ts';
import type { ModelStream, TurnOptions } from '../../turn/types.ts';
import { estimateToolsTokens, messageTokens, totalMessageTokens } from '../../window/tokens.ts';

/** Asks the model once, and again when the connection breaks. Throws when the turn is cancelled. */
export async function callReviewModel(
  messages: WireMessage[],
  tools: ToolSchema[],
  llmStream: ModelStream,
  { llm, signal, llmRetryDelays: delays = LLM_RETRY_DELAYS }: TurnOptions,
): Promise<ModelAnswer> {
  const request = { ...llm, messages: fitReasoning(messages, needsReasoning(llm)), tools, signal };
  for (let attempt = 0; ; attempt++) {
    const answer = emptyAnswer();
    try {
      await gather(llmStream(request), answer);
      const found = answer.toolCalls.length === 0 ? findTextToolCalls(answer.text) : null;
      const toolCalls = normalizeToolCalls(found?.calls ?? answer.toolCalls, { prefix: `review-${attempt}` });
      return { ...answer, text: found?.cleaned ?? answer.text, toolCalls };
    } catch (error) {
      const mayRetry = attempt < LLM_RETRY_DELAYS.length && isRetryableStreamError(error);
      if (signal?.aborted || !mayRetry) throw error;
      await sleep(delays[attempt] ?? delays.at(-1), undefined, { signal });
    }
  }
}

/**
 * Puts placeholders for the oldest results until the request leaves room for its answer. The newest result
 * always stays; what was read may still be cited.
 */
export function fitReview(messages: WireMessage[], tools: ToolSchema[], contextLimit: number): WireMessage[] {
  const room = Math.floor(contextLimit * 0.75) - estimateToolsTokens(tools);
  const newest = messages.findLast(message => message.role === 'tool');
  let total = totalMessageTokens(messages);
  return messages.map(message => {
    if (total <= room || message.role !== 'tool' || message === newest) return message;
    const short = { ...message, content: toolResultPlaceholder(message.content) };
    const saved = messageTokens(message) - messageTokens(short);
    total -= Math.max(0, saved);
    return saved > 0 ? short : message;
  });
}
