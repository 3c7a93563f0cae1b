import { AnswerReader } from './answerReader.ts';
import { openAnswer } from './answerStream.ts';
import { abortError, ModelError } from './errors.ts';
import { type CallMetering, MeteredAttempt } from './metering.ts';
import { hasPictures } from './pictureFiles.ts';
import { mendTexts } from './requestBody.ts';
import type { LlmRequest, LlmStreamChunk } from './types.ts';

interface Options {
  /** Keeps the books of the official channel, in place of those that the backend keeps. */
  metering?: CallMetering;
  /** How long the endpoint may take to begin its answer. */
  responseTimeoutMs?: number;
}

/**
 * Sends one chat-completions request and hands the answer on piece by piece. Nothing happens before the first
 * chunk is asked for; the connection is closed when the caller cancels or stops reading.
 */
export async function* streamChat(
  request: LlmRequest,
  { metering, responseTimeoutMs = 120_000 }: Options = {},
): AsyncGenerator<LlmStreamChunk, void, undefined> {
  const attempt = request.official ? new MeteredAttempt(metering, request.official, request) : null;
  const { signal: callerSignal, model } = request;
  const started = performance.now();
  const elapsed = () => Math.round(performance.now() - started);
  const reader = new AnswerReader({
    onOutput: attempt ? text => attempt.countOutput(text) : undefined,
    onFirstText: () => console.log(`[LLM] 首 token ${elapsed()}ms（model=${model}）`),
    onToolName: name => console.log(`[LLM] tool_call 开始到达 name=${name}（请求后 ${elapsed()}ms）`),
  });

  // The caller's signal may serve hundreds of requests: each listens on it only while it runs.
  const cancellation = new AbortController();
  const { signal } = cancellation;
  const cancel = () => cancellation.abort(abortError());
  if (callerSignal?.aborted) cancel();
  else callerSignal?.addEventListener('abort', cancel, { once: true });

  try {
    signal.throwIfAborted();
    mendTexts(request.messages);
    const answer = await openAnswer(request, cancellation, responseTimeoutMs);
    if (attempt) attempt.accepted = true;
    for await (const events of answer) {
      for (const event of events) {
        signal.throwIfAborted();
        for (const chunk of reader.read(event)) yield chunk;
      }
    }
    // A cancelled stream may end as if it were finished.
    signal.throwIfAborted();
    yield* reader.end();
    attempt?.finish('done', reader.usage);
    yield { type: 'done', finishReason: reader.finishReason, usage: reader.usage };
  } catch (cause) {
    const error = signal.aborted ? signal.reason : cause;
    if (error instanceof ModelError) error.hadPictures = hasPictures(request.messages);
    attempt?.finish(
      attempt.accepted && error.name === 'AbortError' ? 'aborted' : 'error',
      reader.usage,
      error,
    );
    throw error;
  } finally {
    callerSignal?.removeEventListener('abort', cancel);
    // Still open only when the caller has stopped reading.
    attempt?.finish(attempt.accepted ? 'aborted' : 'error', reader.usage);
  }
}
