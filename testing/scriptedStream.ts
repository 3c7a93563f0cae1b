import type { LlmRequest, LlmStreamChunk, LlmUsage } from '../server/runtime/llm/types.ts';
import type { ModelStream } from '../server/runtime/types.ts';

type Answer =
  | string
  | {
      text?: string;
      reasoning?: string;
      toolCalls?: { name: string; arguments: object | string; id?: string }[];
      finishReason?: string | null;
      usage?: LlmUsage;
    }
  /** Thrown in the place of an answer. */
  | Error
  /** Nothing comes until the request is aborted. */
  | null;

type Script = Answer | ((request: LlmRequest) => Answer);

/** A model stream in memory: answers the queued scripts in turn, then the last one again and again. */
export function scriptedStream(...scripts: Script[]): ModelStream & { requests: LlmRequest[] } {
  const requests: LlmRequest[] = [];
  const stream = async function* (request: LlmRequest): AsyncGenerator<LlmStreamChunk> {
    const script = scripts[Math.min(requests.length, scripts.length - 1)]!;
    // What was sent counts, not what its sender does with the list later.
    requests.push({ ...request, messages: structuredClone(request.messages) });
    request.signal?.throwIfAborted();
    const answer = typeof script === 'function' ? script(request) : script;
    if (answer instanceof Error) throw answer;
    if (answer === null) await aborted(request.signal);
    else yield* chunks(typeof answer === 'string' ? { text: answer } : answer);
  };
  return Object.assign(stream, { requests });
}

function* chunks(answer: Exclude<Answer, string | Error | null>): Generator<LlmStreamChunk> {
  if (answer.reasoning) yield { type: 'reasoning', text: answer.reasoning };
  if (answer.text) yield { type: 'content', text: answer.text };
  const toolCalls = answer.toolCalls?.map((call, i) => ({
    id: call.id ?? `call_${i + 1}`,
    name: call.name,
    arguments: typeof call.arguments === 'string' ? call.arguments : JSON.stringify(call.arguments),
  }));
  if (toolCalls) yield { type: 'tool_calls', toolCalls };
  const finishReason = answer.finishReason ?? (toolCalls ? 'tool_calls' : 'stop');
  yield { type: 'done', finishReason, usage: answer.usage ?? null };
}

function aborted(signal?: AbortSignal): Promise<never> {
  return new Promise((_, reject) => {
    const fail = () => reject(new DOMException('The operation was aborted', 'AbortError'));
    signal?.addEventListener('abort', fail, { once: true });
  });
}
