import type { IncomingMessage } from 'node:http';
import { text } from 'node:stream/consumers';
import { createParser } from 'eventsource-parser';
import { describeFault, postJson } from '../../shared/modelConnection.ts';
import { APIConnectionError, APIConnectionTimeoutError, refusal } from './errors.ts';
import { requestBody } from './requestBody.ts';
import type { LlmRequest } from './types.ts';

/** The data of the streamed events; those that arrived together come together. */
export type AnswerEvents = AsyncGenerator<string[], void, undefined>;

/** Sends the request and waits until the endpoint begins to answer; it fails when that is no model's answer. */
export async function openAnswer(
  request: LlmRequest,
  cancellation: AbortController,
  timeoutMs: number,
): Promise<AnswerEvents> {
  const url = chatCompletionsUrl(request.baseUrl);
  const timer = setTimeout(() => {
    const limit = `${timeoutMs / 1000} s`;
    cancellation.abort(
      new APIConnectionTimeoutError(`Request timed out: ${url.host} did not begin to answer within ${limit}`),
    );
  }, timeoutMs);
  try {
    const response = await postJson(url, {
      headers: { Authorization: `Bearer ${request.apiKey}`, ...request.defaultHeaders },
      body: requestBody(request),
      signal: cancellation.signal,
    }).catch(error => {
      throw connectionError(error, url);
    });
    const { statusCode: status = 0, headers } = response;
    const type = String(headers['content-type']);
    if (status >= 300 || type.includes('text/html')) {
      throw refusal(status, await text(response));
    }
    return type.includes('application/json') ? wholeAnswer(response, url) : readEvents(response, url);
  } finally {
    clearTimeout(timer);
  }
}

function chatCompletionsUrl(baseUrl: string): URL {
  const address = `${baseUrl.trim().replace(/\/+$/, '')}/chat/completions`;
  const url = URL.parse(address);
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:') {
    throw new Error(`The model’s base URL is ${baseUrl ? `no web address: ${baseUrl}` : 'missing'}`);
  }
  return url;
}

/** What endpoints send that don't stream, or that refuse with a status of success. */
async function* wholeAnswer(response: IncomingMessage, url: URL): AnswerEvents {
  yield [
    await text(response).catch(error => {
      throw connectionError(error, url);
    }),
  ];
}

async function* readEvents(response: IncomingMessage, url: URL): AnswerEvents {
  let arrived: string[] = [];
  let isComplete = false;
  const parser = createParser({
    onEvent: ({ data }) => {
      if (data === '[DONE]') isComplete = true;
      else arrived.push(data);
    },
  });
  const decoder = new TextDecoder();
  try {
    for await (const bytes of response) {
      parser.feed(decoder.decode(bytes, { stream: true }));
      if (arrived.length === 0) continue;
      yield arrived;
      arrived = [];
    }
  } catch (error) {
    // Some endpoints end with a broken connection after all is said.
    if (!isComplete) throw connectionError(error, url);
  }
  // Some endpoints leave out the blank line after the last event.
  parser.feed('\n\n');
  if (arrived.length > 0) yield arrived;
}

function connectionError(error: unknown, url: URL): APIConnectionError {
  return new APIConnectionError(describeFault(error, url.host), { cause: error });
}
