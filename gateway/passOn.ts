import type { ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { readAnswer } from '../server/shared/modelAnswer.ts';
import { callVendor } from './callVendor.ts';
import { inCommonForm } from './earlierMessages.ts';
import { type Model, secretsOf, withoutSecrets } from './models.ts';
import {
  type Failure,
  messagesOf,
  type RequestBody,
  refusedBy,
  withoutParameter,
} from './refusedParameters.ts';
import { failureIn, streamUnlessRefused, type VendorAnswer } from './refusedStreams.ts';
import { hideInStream } from './vendorStreams.ts';

/** Sends a request to a vendor that speaks the same protocol, and passes the answer back as it streams in. */
export async function passOn(
  model: Model,
  request: RequestBody,
  res: ServerResponse,
  signal: AbortSignal,
): Promise<void> {
  const { status, type, body } = await ask(model, request, signal);
  res.writeHead(status, { 'Content-Type': type });
  if (typeof body === 'string') {
    res.end(withoutSecrets(body, model.parameters));
    return;
  }
  res.flushHeaders();
  await pipeline(body, hideInStream(secretsOf(model.parameters)), res);
}

/**
 * Asks again without what the vendor refuses. That is learnt once it has helped: an error may quote such words, and mean
 * something else.
 */
async function ask(
  model: Model,
  request: RequestBody,
  signal: AbortSignal,
  without = new Set(model.refused),
): Promise<VendorAnswer> {
  const { vendor, parameters, refused } = model;
  const sent = vendorRequest(model, request, without);
  const answer = await callVendor(`${vendor.baseUrl}/chat/completions`, {
    headers: { Authorization: `Bearer ${parameters.api_key.trim()}`, ...parameters.extra_headers },
    body: JSON.stringify(sent),
    signal,
  });
  const { statusCode: status = 502, headers } = answer;
  const type = headers['content-type'] ?? 'text/event-stream';
  const learn = () => {
    for (const parameter of without) refused.add(parameter);
  };
  const askAgain = (failure: Failure) => {
    const parameter = refusedBy(sent, failure, without);
    if (!parameter || without.has(parameter)) return null;
    return ask(model, request, signal, new Set([...without, parameter]));
  };

  if (status < 300 && !/json|html/.test(type)) {
    return { status, type, body: streamUnlessRefused(answer, { askAgain, onAnswered: learn }) };
  }
  const whole = await readAnswer(answer);
  const failure = status < 300 ? failureIn(whole) : { status, text: whole };
  if (!failure) learn();
  return (failure && (await askAgain(failure))) ?? { status, type, body: whole };
}

/** The request with the vendor's name of the model and with what its configuration adds. */
function vendorRequest(
  { vendor, parameters }: Model,
  request: RequestBody,
  without: Set<string>,
): RequestBody {
  const { thinking, reasoning_effort, extra_body, allowed_openai_params = [] } = parameters;
  const asksForReasoning = request['thinking'] !== undefined || request['reasoning_effort'] !== undefined;
  const body: RequestBody = {
    ...(!asksForReasoning && { thinking, reasoning_effort }),
    ...request,
    model: vendor.model,
    ...extra_body,
  };
  if (parameters.model.startsWith('openai/') && !allowed_openai_params.includes('reasoning_effort')) {
    delete body['reasoning_effort'];
  }
  return [...without].reduce(withoutParameter, { ...body, messages: inCommonForm(messagesOf(body)) });
}
