import { setTimeout as sleep } from 'node:timers/promises';
import { APIConnectionTimeoutError } from '../errors.ts';
import { streamChat } from '../streamChat.ts';
import type { LlmRequest, LlmStreamChunk, ModelStream } from '../types.ts';
import { emptyAnswer, gather, type ModelAnswer } from './answer.ts';
import { probeNetwork } from './networkProbe.ts';
import { isRetryableStreamError } from './retryable.ts';
import { withSilenceDiagnosis } from './silence.ts';

/** A fault that passes is waited out this often. */
const MAX_RETRIES = 9;
const RETRY_DELAYS_MS = [1000, 2000, 4000, 8000, 15_000, 30_000, 30_000, 30_000, 30_000];
const SILENCE_WINDOW_MS = 100_000;

/** Without any of these a model is asked once, and may take as long as it likes. */
export interface AskOptions {
  llmStream?: ModelStream;
  /** Sees every chunk as it comes, also those of attempts that fail. */
  onChunk?: (chunk: LlmStreamChunk) => void;
  /** Asks again after a fault that passes; the answer is then written anew. */
  retries?: {
    /** Milliseconds before each further attempt; the last one holds for all that follow. */
    delays?: number[];
    onRetry?: (retry: Retry) => void;
  };
  /** Ends a stream that has gone silent because the network is gone. */
  watch?: {
    windowMs?: number;
    /** Whether the network works. */
    probe?: () => Promise<boolean>;
  };
  /** For all attempts together. */
  timeLimitMs?: number;
}

/** A failed attempt that is followed by another. */
export interface Retry {
  attempt: number;
  maxAttempt: number;
  delayMs: number;
  /** Text had arrived, which now counts for nothing. */
  hasPartial: boolean;
  error: Error;
}

/** What came of it. Whatever kept the model from finishing, `answer` holds what its last attempt had written. */
export type Asked = { answer: ModelAnswer } & (
  | { type: 'answered' }
  | { type: 'cancelled' | 'failed'; error: Error }
);

/** Sends one request to a model and gathers its answer. Never throws. */
export async function askModel(request: LlmRequest, options: AskOptions = {}): Promise<Asked> {
  const { retries, timeLimitMs } = options;
  const { delays = RETRY_DELAYS_MS, onRetry } = retries ?? {};
  const maxAttempt = retries ? MAX_RETRIES : 0;
  using ending = follow(request.signal);
  using _limit = timeLimitMs ? abortAfter(timeLimitMs, ending) : null;
  const { signal } = ending;

  for (let attempt = 1; ; attempt++) {
    const answer = emptyAnswer();
    try {
      await stream({ ...request, signal }, answer, options);
      return { type: 'answered', answer };
    } catch (thrown) {
      const error = thrown instanceof Error ? thrown : new Error(String(thrown));
      if (!signal.aborted) {
        if (attempt > maxAttempt || !isRetryableStreamError(error)) return { type: 'failed', answer, error };
        const delayMs = delays[attempt - 1] ?? delays.at(-1) ?? 0;
        onRetry?.({ attempt, maxAttempt, delayMs, hasPartial: answer.text !== '', error });
        await sleep(delayMs, undefined, { signal }).catch(() => {});
      }
      if (signal.aborted) {
        return { type: request.signal?.aborted ? 'cancelled' : 'failed', answer, error: signal.reason };
      }
    }
  }
}

/** The whole answer; throws what kept the model from giving it. */
export function wholeAnswer(asked: Asked): ModelAnswer {
  if (asked.type !== 'answered') throw asked.error;
  return asked.answer;
}

async function stream(request: LlmRequest, answer: ModelAnswer, options: AskOptions): Promise<void> {
  const { llmStream = streamChat, onChunk, watch } = options;
  if (!watch) return gather(llmStream(request), answer, onChunk);
  const { windowMs = SILENCE_WINDOW_MS, probe = () => probeNetwork(request.vendorUrl || request.baseUrl) } =
    watch;
  // A dead stream is ended without ending the attempts that follow.
  using attempt = follow(request.signal);
  const chunks = llmStream({ ...request, signal: attempt.signal });
  await gather(
    withSilenceDiagnosis(chunks, windowMs, probe, () => attempt.abort()),
    answer,
    onChunk,
  );
}

type HeldController = AbortController & Disposable;

/** Aborts with `signal` while it is held: a signal that serves hundreds of requests must not gather listeners. */
function follow(signal?: AbortSignal): HeldController {
  const controller = new AbortController();
  const abort = () => controller.abort(signal?.reason);
  if (signal?.aborted) abort();
  signal?.addEventListener('abort', abort, { once: true });
  return Object.assign(controller, {
    [Symbol.dispose]: () => signal?.removeEventListener('abort', abort),
  });
}

function abortAfter(timeLimitMs: number, controller: AbortController): Disposable {
  const tooLate = `Request timed out: the model did not finish its answer within ${timeLimitMs / 1000} s`;
  const timer = setTimeout(() => controller.abort(new APIConnectionTimeoutError(tooLate)), timeLimitMs);
  return { [Symbol.dispose]: () => clearTimeout(timer) };
}
