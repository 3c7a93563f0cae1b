import type { ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { readAnswer } from '../server/shared/modelAnswer.ts';
import { callVendor } from './callVendor.ts';
import { type Model, secretsOf, withoutSecrets } from './models.ts';
import { type RequestBody, refusedParameter, withoutParameter } from './refusedParameters.ts';
import { hideInStream } from './vendorStreams.ts';

/** Sends a request to a vendor that speaks the same protocol, and passes the answer back as it streams in. */
export async function passOn(
  model: Model,
  request: RequestBody,
  res: ServerResponse,
  signal: AbortSignal,
): Promise<void> {
  const { vendor, parameters, refused } = model;
  const body = vendorRequest(model, request);
  const answer = await callVendor(`${vendor.baseUrl}/chat/completions`, {
    headers: { Authorization: `Bearer ${parameters.api_key.trim()}`, ...parameters.extra_headers },
    body: JSON.stringify(body),
    signal,
  });
  const { statusCode: status = 502, headers } = answer;
  const type = headers['content-type'] ?? 'text/event-stream';
  if (status < 300 && !/json|html/.test(type)) {
    res.writeHead(status, { 'Content-Type': type }).flushHeaders();
    await pipeline(answer, hideInStream(secretsOf(parameters)), res);
    return;
  }

  const whole = await readAnswer(answer);
  const parameter = [400, 422].includes(status) ? refusedParameter(body, whole) : null;
  if (parameter && !refused.has(parameter)) {
    refused.add(parameter);
    await passOn(model, request, res, signal);
    return;
  }
  res.writeHead(status, { 'Content-Type': type }).end(withoutSecrets(whole, parameters));
}

/** The request with the vendor's name of the model and with what its configuration adds. */
function vendorRequest({ vendor, parameters, refused }: Model, request: RequestBody): RequestBody {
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
  return [...refused].reduce(withoutParameter, body);
}
