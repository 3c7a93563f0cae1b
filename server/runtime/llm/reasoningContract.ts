import { messageOf } from '../../shared/messageOf.ts';
import type { LlmCall, ModelStream, WireMessage } from './types.ts';

// Some endpoints refuse a request in which an earlier answer lacks its reasoning, others one that carries any.

const MISSING_REASONING_CONTENT = '（该历史消息未记录思考内容）';
const DEMANDS_REASONING = /reasoning_content.{0,300}(missing|must be passed back)/is;

/** Endpoints that have once demanded it; learned anew after a restart. */
const learned = new Set<string>();

export function needsReasoning(llm: LlmCall): boolean {
  return (
    (Boolean(llm.reasoningEffort) && llm.reasoningEffort !== 'none') ||
    llm.thinking?.type === 'enabled' ||
    learned.has(endpointOf(llm))
  );
}

/** The messages with reasoning in every answer, or in none; the same list when nothing has to change. */
export function fitReasoning(messages: WireMessage[], needed: boolean): WireMessage[] {
  const fits = (message: WireMessage) =>
    message.role !== 'assistant' ||
    (needed ? Boolean(message.reasoning_content) : message.reasoning_content === undefined);
  if (messages.every(fits)) return messages;
  return messages.map(message => {
    if (fits(message)) return message;
    const { reasoning_content: _, ...rest } = message;
    return needed ? { ...rest, reasoning_content: MISSING_REASONING_CONTENT } : rest;
  });
}

/** Sends a request again, with reasoning filled in, when the endpoint turns out to demand it. */
export function withReasoningContract(stream: ModelStream): ModelStream {
  return async function* (request) {
    let answered = false;
    try {
      for await (const chunk of stream(request)) {
        answered = true;
        yield chunk;
      }
      return;
    } catch (error) {
      if (answered || request.signal?.aborted || !DEMANDS_REASONING.test(messageOf(error))) throw error;
      const messages = fitReasoning(request.messages, true);
      if (messages === request.messages) throw error;
      learned.add(endpointOf(request));
      console.log(`[agentLoop] ${request.model} wants earlier reasoning back: sent again with all of it`);
      request = { ...request, messages };
    }
    yield* stream(request);
  };
}

function endpointOf({ baseUrl, model, reasoningEffort, thinking }: LlmCall): string {
  return JSON.stringify([baseUrl, model, reasoningEffort ?? '', thinking?.type ?? '']);
}
