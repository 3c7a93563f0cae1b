import { type Asked, askModel, emptyAnswer, type Retry, retryFacts } from '../llm/index.ts';
import type { LlmStreamChunk, ToolSchema, WireMessage } from '../llm/types.ts';
import { guardRequest } from './request.ts';
import { raise, type Turn } from './state.ts';

/** Streams the answer to one request. A broken stream is tried again, and the answer written anew. */
export function callModel(turn: Turn, messages: WireMessage[]): Promise<Asked> {
  const { llm, signal, llmRetryDelays, streamSilenceDiagnoseMs, networkProbe } = turn.options;
  return askModel(
    { ...llm, messages, tools: turn.tools, signal },
    {
      llmStream: turn.llmStream,
      onChunk: chunk => showChunk(turn, chunk),
      retries: { delays: llmRetryDelays, onRetry: retry => announceRetry(turn, retry) },
      watch: { windowMs: streamSilenceDiagnoseMs, probe: networkProbe },
    },
  );
}

/** Asks beside the steps, where a failure counts at once; so does a request that can't be made to fit. */
export async function askOnce(
  turn: Turn,
  history: WireMessage[],
  tools: ToolSchema[],
  onChunk?: (chunk: LlmStreamChunk) => void,
): Promise<Asked> {
  const { llm, signal } = turn.options;
  try {
    const messages = guardRequest(turn, history, tools);
    return await askModel({ ...llm, messages, tools, signal }, { llmStream: turn.llmStream, onChunk });
  } catch (error) {
    return { type: 'failed', answer: emptyAnswer(), error: error as Error };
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

function announceRetry(turn: Turn, retry: Retry): void {
  const { attempt, maxAttempt, delayMs, hasPartial } = retry;
  console.warn(
    `[agentLoop] The answer broke off, retry ${attempt}/${maxAttempt} in ${delayMs}ms` +
      `${hasPartial ? ' without what was written' : ''}: ${retry.error.message}`,
  );
  raise(turn, 'agent/llm-retry', retryFacts(retry));
}
