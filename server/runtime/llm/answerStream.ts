import type { IncomingMessage } from 'node:http';
import { createParser } from 'eventsource-parser';
import { t } from '../../i18n/index.ts';
import { hideSecrets } from '../../shared/hideSecrets.ts';
import { MAX_ANSWER_BYTES, readAnswer, TOO_LARGE } from '../../shared/modelAnswer.ts';
import { describeFault, postToModel, proxyRefusal } from '../../shared/outside/index.ts';
import { Refusal } from '../../shared/refusal.ts';
import { APIConnectionError, APIConnectionTimeoutError, ModelError, refusal } from './errors.ts';
import { completeBody } from './pictureFiles.ts';
import type { LlmRequest } from './types.ts';

/** The data of the events, as many at a time as arrived together. */
export type AnswerEvents = AsyncIterable<string[]> | string[][];

/** Sends the request and waits until the endpoint begins to answer; it fails when that is no model's answer. */
export async function openAnswer(
  request: LlmRequest,
  cancellation: AbortController,
  timeoutMs: number,
): Promise<AnswerEvents> {
  const { apiKey, baseUrl, vendorUrl, defaultHeaders = {} } = request;
  checkAddress(vendorUrl);
  const url = chatCompletionsUrl(baseUrl);
  const tooLate = `Request timed out: the model did not begin to answer within ${timeoutMs / 1000} s`;
  const body = await completeBody(request);
  const timer = setTimeout(() => cancellation.abort(new APIConnectionTimeoutError(tooLate)), timeoutMs);
  try {
    const response = await postToModel(url, {
      headers: { Authorization: `Bearer ${apiKey.trim()}`, ...defaultHeaders },
      body,
      signal: cancellation.signal,
    });
    const { statusCode: status = 0, headers } = response;
    const type = String(headers['content-type']);
    const secrets = [apiKey, ...Object.values(defaultHeaders)];
    if (status < 300 && !/json|html/.test(type)) return readEvents(response, secrets);

    const whole = hideSecrets(await readAnswer(response), secrets);
    // Some endpoints don't stream, and some refuse with a status of success.
    if (status < 300 && type.includes('json')) {
      if (whole.length > MAX_ANSWER_BYTES) throw new ModelError({ message: TOO_LARGE });
      return [[whole]];
    }
    throw refusal(status, whole);
  } catch (error) {
    if (error instanceof ModelError) throw error;
    const message = describeFault(error, url.host);
    const status = proxyRefusal(error);
    throw status ? new ModelError({ message, status }) : new APIConnectionError(message, { cause: error });
  } finally {
    clearTimeout(timer);
  }
}

function chatCompletionsUrl(baseUrl: string): URL {
  if (!baseUrl) throw new Error('The model’s base URL is missing');
  checkAddress(baseUrl);
  return new URL(`${baseUrl.trim().replace(/\/+$/, '')}/chat/completions`);
}

/** The user may have left out the beginning. */
function checkAddress(address = ''): void {
  if (!address || /^https?:$/.test(URL.parse(address)?.protocol ?? '')) return;
  throw new Refusal(400, t('llmError.notAnAddress', { address }));
}

async function* readEvents(response: IncomingMessage, secrets: string[]): AsyncGenerator<string[]> {
  let arrived: string[] = [];
  let isComplete = false;
  let isTooLarge = false;
  const parser = createParser({
    onEvent: ({ data }) => {
      if (data === '[DONE]') isComplete = true;
      // Some keep the connection alive with empty events.
      else if (data.trim()) arrived.push(hideSecrets(data, secrets));
    },
    maxBufferSize: MAX_ANSWER_BYTES,
    onError: ({ type }) => {
      isTooLarge = type === 'max-buffer-size-exceeded';
    },
  });
  const decoder = new TextDecoder();
  try {
    for await (const bytes of response) {
      parser.feed(decoder.decode(bytes, { stream: true }));
      if (isTooLarge) break;
      if (arrived.length === 0) continue;
      yield arrived;
      arrived = [];
    }
  } catch (error) {
    // Some endpoints end with a broken connection after all is said.
    if (!isComplete) {
      throw new APIConnectionError('Connection error: the answer broke off before its end', { cause: error });
    }
  }
  if (isTooLarge) throw new ModelError({ message: TOO_LARGE });
  // Some endpoints leave out the blank line after the last event.
  parser.feed('\n\n');
  if (arrived.length > 0) yield arrived;
}
