import type { ServerResponse } from 'node:http';
import type { ToolSchema, WireMessage } from '../../server/runtime/llm/types.ts';
import type { ForeignProtocol } from '../../server/runtime/llmProxy/vendors.ts';
import { GatewayError, type Model, withoutSecrets } from '../models.ts';
import { type RequestBody, refusedParameter, withoutParameter } from '../refusedParameters.ts';
import { answerTranslator, toCompletion } from './answer.ts';
import { CallOrigins } from './callOrigins.ts';
import { type AnswerPart, type VendorRequest, vendorModel } from './libraries.ts';
import { toPrompt } from './prompt.ts';

/** The members of a request that reach these vendors. */
interface ChatRequest {
  model: string;
  stream?: boolean;
  stream_options?: { include_usage?: boolean };
  messages: WireMessage[];
  tools?: ToolSchema[];
  temperature?: number;
  max_tokens?: number;
  max_completion_tokens?: number;
  reasoning_effort?: VendorRequest['reasoning'];
}

/** By protocol: one vendor's signatures mean nothing to another. */
const origins: Record<ForeignProtocol, CallOrigins> = {
  anthropic: new CallOrigins(),
  gemini: new CallOrigins(),
};

/** Asks a vendor with a protocol of its own, and answers in the chat-completions protocol. */
export async function translate(
  model: Model,
  protocol: ForeignProtocol,
  request: RequestBody,
  res: ServerResponse,
  signal: AbortSignal,
): Promise<void> {
  const stream = await openAnswer(model, request, protocol, signal);
  const parts = readParts(stream, origins[protocol].follow());
  const { model: name, stream: isStream, stream_options: options } = request as Partial<ChatRequest>;
  if (!isStream) {
    const completion = toCompletion(name, await Array.fromAsync(parts));
    res.setHeader('Content-Type', 'application/json').end(JSON.stringify(completion));
    return;
  }

  const send = (data: object) => res.write(`data: ${JSON.stringify(data)}\n\n`);
  const toPieces = answerTranslator(name, Boolean(options?.include_usage));
  res.writeHead(200, { 'Content-Type': 'text/event-stream' }).flushHeaders();
  try {
    for await (const part of parts) toPieces(part).forEach(send);
  } catch (error) {
    // The libraries wrap what ended a vendor's stream.
    const failure = error instanceof GatewayError ? error : (error as Error).cause;
    if (!(failure instanceof GatewayError)) throw error;
    send({ error: { message: failure.message, code: failure.status } });
  }
  res.end('data: [DONE]\n\n');
}

/** The parts of an answer; throws when one of them tells of a failure. */
async function* readParts(
  stream: ReadableStream<AnswerPart>,
  remember: (part: AnswerPart) => void,
): AsyncGenerator<AnswerPart, void, undefined> {
  for await (const part of stream) {
    if (part.type === 'error') {
      const { message, statusCode = 500 } = part.error as { message: string; statusCode?: number };
      throw new GatewayError(statusCode, message);
    }
    if (part.type === 'finish') {
      const { unified, raw } = part.finishReason;
      // The caller sees a stream that breaks off as well.
      if (unified === 'interrupted') throw new Error('The answer was cut short');
      if (unified === 'error') throw new GatewayError(500, `The model broke off its answer: ${raw}`);
    }
    remember(part);
    yield part;
  }
}

async function openAnswer(
  model: Model,
  request: RequestBody,
  protocol: ForeignProtocol,
  signal: AbortSignal,
): Promise<ReadableStream<AnswerPart>> {
  const library = await vendorModel(model, protocol);
  const allowed = [...model.refused].reduce(withoutParameter, request);
  try {
    const call = vendorRequest(allowed as unknown as ChatRequest, protocol, model.vendor.isOriginal);
    return (await library.doStream({ ...call, abortSignal: signal })).stream;
  } catch (error) {
    const { statusCode = 400, message } = error as Error & { statusCode?: number };
    if (!(error instanceof GatewayError)) {
      throw new GatewayError(statusCode, withoutSecrets(message, model.parameters));
    }
    // The length of the answer stays: these vendors ask for a limit, and say which one they allow.
    const refused = refusedParameter({ ...allowed, max_tokens: undefined }, message);
    if (error.status !== 400 || !refused || model.refused.has(refused)) throw error;
    model.refused.add(refused);
    return openAnswer(model, request, protocol, signal);
  }
}

function vendorRequest(request: ChatRequest, protocol: ForeignProtocol, isOriginal: boolean): VendorRequest {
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
    maxOutputTokens: request.max_tokens ?? request.max_completion_tokens,
    reasoning,
    providerOptions: {
      // Others who speak the protocol may refuse each request that mentions it.
      anthropic: { toolStreaming: isOriginal },
      ...(reasoning && reasoning !== 'none' && { google: { thinkingConfig: { includeThoughts: true } } }),
    },
  };
}

/**
 * This vendor refuses to think on in a turn whose earlier reasoning is lost, as after a restart. What the user says
 * right after a tool's result, as when it was interrupted, begins no new turn for it.
 */
function knowsReasoning(messages: WireMessage[]): boolean {
  const turnBegins = messages.findLastIndex(({ role }, index) => {
    const before = messages.slice(0, index).findLast(earlier => /assistant|tool/.test(earlier.role));
    return role === 'user' && before?.role !== 'tool';
  });
  const turn = messages.slice(turnBegins + 1);
  return turn.flatMap(({ tool_calls: calls = [] }) => calls).every(call => origins.anthropic.find(call.id));
}
