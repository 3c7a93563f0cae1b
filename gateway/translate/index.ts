import type { ServerResponse } from 'node:http';
import type { ToolSchema, WireMessage } from '../../server/runtime/llm/types.ts';
import { GatewayError, type Model, withoutSecrets } from '../models.ts';
import { type RequestBody, refusedParameter, withoutParameter } from '../refusedParameters.ts';
import { answerTranslator } from './answer.ts';
import { CallOrigins } from './callOrigins.ts';
import { type AnswerPart, type VendorRequest, vendorModel } from './libraries.ts';
import { toPrompt } from './prompt.ts';

/** The members of a request that the workbench sends. */
interface ChatRequest {
  messages: WireMessage[];
  tools?: ToolSchema[];
  temperature?: number;
  max_tokens?: number;
  reasoning_effort?: VendorRequest['reasoning'];
}

/** By protocol: one vendor's signatures mean nothing to another. */
const origins = { anthropic: new CallOrigins(), gemini: new CallOrigins() };

/** Asks a vendor with a protocol of its own, and streams the answer back in the chat-completions protocol. */
export async function translate(
  model: Model,
  request: RequestBody,
  res: ServerResponse,
  signal: AbortSignal,
): Promise<void> {
  const protocol = model.vendor.protocol === 'anthropic' ? 'anthropic' : 'gemini';
  const stream = await openAnswer(model, request, protocol, signal);

  const send = (data: object) => res.write(`data: ${JSON.stringify(data)}\n\n`);
  const toPieces = answerTranslator(request['model']);
  const remember = origins[protocol].follow();
  res.writeHead(200, { 'Content-Type': 'text/event-stream' }).flushHeaders();
  for await (const part of stream) {
    const failure = failureIn(part);
    if (failure) {
      send({ error: { ...failure, message: withoutSecrets(failure.message, model.parameters) } });
      break;
    }
    remember(part);
    toPieces(part).forEach(send);
  }
  res.end('data: [DONE]\n\n');
}

function failureIn(part: AnswerPart): { message: string; code?: number } | null {
  if (part.type === 'error') {
    const { message, statusCode } = part.error as { message: string; statusCode?: number };
    return { message, code: statusCode };
  }
  if (part.type !== 'finish') return null;
  const { unified, raw } = part.finishReason;
  // The caller sees a stream that breaks off as well.
  if (unified === 'interrupted') throw new Error('The answer was cut short');
  return unified === 'error' ? { message: `The model broke off its answer: ${raw}`, code: 500 } : null;
}

async function openAnswer(
  model: Model,
  request: RequestBody,
  protocol: keyof typeof origins,
  signal: AbortSignal,
): Promise<ReadableStream<AnswerPart>> {
  const library = await vendorModel(model);
  const allowed = [...model.refused].reduce(withoutParameter, request);
  try {
    const call = vendorRequest(allowed as unknown as ChatRequest, protocol);
    return (await library.doStream({ ...call, abortSignal: signal })).stream;
  } catch (error) {
    const { statusCode = 400, message } = error as Error & { statusCode?: number };
    if (!(error instanceof GatewayError)) {
      throw new GatewayError(statusCode, withoutSecrets(message, model.parameters));
    }
    // The length of the answer stays: these vendors ask for a limit, and say which one they allow.
    const refused = refusedParameter({ ...allowed, max_tokens: undefined }, message);
    if (error.status !== 400 || !refused) throw error;
    model.refused.add(refused);
    return openAnswer(model, request, protocol, signal);
  }
}

function vendorRequest(request: ChatRequest, protocol: keyof typeof origins): VendorRequest {
  const { messages, tools, reasoning_effort: effort } = request;
  const reasoning = effort && protocol === 'anthropic' && !knowsReasoning(messages) ? 'none' : effort;
  return {
    prompt: toPrompt(messages, origins[protocol]),
    tools: tools?.map(({ function: { name, description, parameters } }) => ({
      type: 'function',
      name,
      description,
      inputSchema: parameters ?? { type: 'object', properties: {} },
    })),
    temperature: request.temperature,
    maxOutputTokens: request.max_tokens,
    reasoning,
    ...(reasoning &&
      reasoning !== 'none' && { providerOptions: { google: { thinkingConfig: { includeThoughts: true } } } }),
  };
}

/** This vendor refuses to think on in a turn whose earlier reasoning is lost, as after a restart. */
function knowsReasoning(messages: WireMessage[]): boolean {
  const turn = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1);
  return turn.flatMap(({ tool_calls: calls = [] }) => calls).every(call => origins.anthropic.find(call.id));
}
