import {
  askModel,
  fitReasoning,
  type ModelAnswer,
  needsReasoning,
  type Retry,
  wholeAnswer,
} from '../../llm/index.ts';
import type { ModelStream, ToolSchema, WireMessage } from '../../llm/types.ts';
import { toolResultPlaceholder } from '../../requestGuard/index.ts';
import { findTextToolCalls, normalizeToolCalls } from '../../toolWire/index.ts';
import type { TurnOptions } from '../../turn/types.ts';
import { estimateToolsTokens, messageTokens, totalMessageTokens } from '../../window/tokens.ts';

/** Asks the model once, and again when the connection breaks. Throws when the turn is cancelled. */
export async function callReviewModel(
  messages: WireMessage[],
  tools: ToolSchema[],
  llmStream: ModelStream,
  { llm, signal, llmRetryDelays: delays }: TurnOptions,
  { onRetry, onRecovered }: { onRetry: (retry: Retry) => void; onRecovered: () => void },
): Promise<ModelAnswer> {
  let retries = 0;
  const asked = await askModel(
    { ...llm, messages: fitReasoning(messages, needsReasoning(llm)), tools, signal },
    {
      llmStream,
      retries: {
        delays,
        onRetry(retry) {
          retries = retry.attempt;
          // Nothing of a review is shown that could be written anew.
          onRetry({ ...retry, hasPartial: false });
        },
      },
    },
  );
  const answer = wholeAnswer(asked);
  if (retries > 0) onRecovered();
  const found = answer.toolCalls.length === 0 ? findTextToolCalls(answer.text, messages) : null;
  const toolCalls = normalizeToolCalls(found?.calls ?? answer.toolCalls, { prefix: `review-${retries}` });
  return { ...answer, text: found?.cleaned ?? answer.text, toolCalls };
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
