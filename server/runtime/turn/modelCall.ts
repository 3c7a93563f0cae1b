import { setTimeout as sleep } from 'node:timers/promises';
import type { WireMessage } from '../llm/types.ts';
import { emptyAnswer, gather, type ModelAnswer, showChunk } from './answer.ts';
import { probeNetwork } from './networkProbe.ts';
import { isRetryableStreamError } from './retryable.ts';
import { withSilenceDiagnosis } from './silence.ts';
import { isCancelled, messageOf, raise, type Turn } from './state.ts';

const LLM_RETRY_MAX = 9;
export const LLM_RETRY_DELAYS = [1000, 2000, 4000, 8000, 15_000, 30_000, 30_000, 30_000, 30_000];
const SILENCE_WINDOW_MS = 100_000;

/** A cancelled call leaves what its last attempt had written. */
export type ModelCall =
  | { type: 'answered'; answer: ModelAnswer }
  | { type: 'cancelled'; answer: ModelAnswer }
  | { type: 'failed'; error: string };

/** Streams the answer to one request. A broken stream is tried again, and the answer written anew. */
export async function callModel(turn: Turn, messages: WireMessage[]): Promise<ModelCall> {
  const delays = turn.options.llmRetryDelays ?? LLM_RETRY_DELAYS;
  for (let attempt = 1; ; attempt++) {
    const answer = emptyAnswer();
    try {
      await streamAnswer(turn, messages, answer);
      return { type: 'answered', answer };
    } catch (failure) {
      if (isCancelled(turn)) return { type: 'cancelled', answer };
      const error = messageOf(failure);
      if (attempt > LLM_RETRY_MAX || !isRetryableStreamError(failure)) return { type: 'failed', error };

      const delayMs = delays[attempt - 1] ?? delays.at(-1) ?? 0;
      const hasPartial = answer.text !== '';
      console.warn(
        `[agentLoop] 模型流中断，${delayMs}ms 后重试 ${attempt}/${LLM_RETRY_MAX}` +
          `${hasPartial ? '（已输出部分作废）' : ''}: ${error}`,
      );
      raise(turn, 'agent/llm-retry', { attempt, maxAttempt: LLM_RETRY_MAX, delayMs, hasPartial, error });
      await sleep(delayMs, undefined, { signal: turn.options.signal }).catch(() => {});
      if (isCancelled(turn)) return { type: 'cancelled', answer };
    }
  }
}

async function streamAnswer(turn: Turn, messages: WireMessage[], answer: ModelAnswer): Promise<void> {
  const { llm, signal, streamSilenceDiagnoseMs = SILENCE_WINDOW_MS } = turn.options;
  const probe = turn.options.networkProbe ?? (() => probeNetwork(llm.vendorUrl || llm.baseUrl));
  // A dead stream is ended without cancelling the turn, and a signal that serves hundreds of steps must not
  // gather listeners: each attempt follows it with a signal of its own.
  const attempt = new AbortController();
  const follow = () => attempt.abort(signal?.reason);
  if (signal?.aborted) follow();
  signal?.addEventListener('abort', follow, { once: true });
  try {
    const stream = turn.llmStream({ ...llm, messages, tools: turn.tools, signal: attempt.signal });
    const watched = withSilenceDiagnosis(stream, streamSilenceDiagnoseMs, probe, () => attempt.abort());
    await gather(watched, answer, chunk => showChunk(turn, chunk));
  } finally {
    signal?.removeEventListener('abort', follow);
  }
}
