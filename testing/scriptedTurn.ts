/*
 * Runs one agent turn against a model that follows a script, and collects what came of it. The
 * scripted stream goes into the turn in the place of a real one; each request takes the next
 * answer and plays its steps as chunks. Listeners are attached before the turn starts, and the
 * result joins their events with the entries that the turn added to the session log.
 */
import type { LlmRequest, ModelStream, ToolCall } from '../server/runtime/llm/types.ts';
import { createRuntime } from '../server/runtime/session/runtimeContext.ts';
import type { ContextEvents, RuntimeContext, ToolDefinition } from '../server/runtime/session/types.ts';
import { runTurn } from '../server/runtime/turn/index.ts';
import type { TurnOptions } from '../server/runtime/turn/types.ts';

/** One step of a model's answer; a text stands for itself. */
export type AnswerStep =
  | string
  | { reasoning: string }
  | { call: string; args?: object | string; id?: string }
  | { fail: string | Error }
  /** Something that happens while the model is writing. */
  | { run: () => void }
  /** Says nothing more until the request is cancelled. */
  | { silence: true }
  | { finish: string };

/**
 * A function is called anew for each request that it answers, so it can decide by the content.
 */
export type Answer = AnswerStep | AnswerStep[] | ((request: LlmRequest) => AnswerStep | AnswerStep[]);

/** A model that gives the answers in order, and the last one again and again. */
export function scriptModel(...answers: Answer[]): {
  stream: ModelStream;
  requests: LlmRequest[];
  /** How many requests are still being answered. */
  open: () => number;
} {
  const requests: LlmRequest[] = [];
  let open = 0;
  return {
    requests,
    // A function, because a plain number would be frozen at the time of the return.
    open: () => open,
    stream: async function* (request) {
      // The requests so far choose the answer, so this must precede the push. With two answers,
      // three requests get the first, the second and the second; with none, the text is empty.
      const answer = answers[Math.min(requests.length, answers.length - 1)] ?? '';
      requests.push(request);
      open++;
      // The finally also runs when the answer fails or the reader stops early, so the count of
      // open requests falls in those cases too.
      try {
        const steps = [typeof answer === 'function' ? answer(request) : answer].flat();
        const calls: ToolCall[] = [];
        let finishReason = '';
        for (const step of steps) {
          // Checked before each step, since the request may be cancelled while the reader holds
          // the last chunk.
          request.signal?.throwIfAborted();
          if (typeof step === 'string') yield { type: 'content', text: step };
          else if ('reasoning' in step) yield { type: 'reasoning', text: step.reasoning };
          else if ('call' in step) {
            const { call: name, args = {}, id = `call_${calls.length + 1}` } = step;
            calls.push({ id, name, arguments: typeof args === 'string' ? args : JSON.stringify(args) });
            // Only the name is told now; the complete calls follow together after the last step.
            yield { type: 'tool_call_pending', name };
          } else if ('fail' in step) throw step.fail instanceof Error ? step.fail : new Error(step.fail);
          else if ('run' in step) step.run();
          else if ('finish' in step) finishReason = step.finish;
          else await aborted(request.signal!);
        }
        // The loop doesn't look again after its last step, which may itself have cancelled the
        // request.
        request.signal?.throwIfAborted();
        if (calls.length > 0) yield { type: 'tool_calls', toolCalls: calls };
        finishReason ||= calls.length > 0 ? 'tool_calls' : 'stop';
        // Grows with the requests: 10 for the first, 30 for the third.
        yield { type: 'done', finishReason, usage: { prompt_tokens: 10 * requests.length } };
      } finally {
        open--;
      }
    },
  };
}

/**
 * A union of pairs, one for each event, which ties a name to its own payload type.
 */
type HeardEvent = { [Name in keyof ContextEvents]: [Name, ContextEvents[Name]] }[keyof ContextEvents];

/** Runs one turn over a fresh session, and tells what listeners heard and what the log holds afterwards. */
export async function playTurn(
  answers: Answer[],
  {
    tools = {},
    prepare = () => {},
    ...options
  }: Partial<TurnOptions> & {
    tools?: Record<string, ToolDefinition['execute']>;
    prepare?: (ctx: RuntimeContext) => void;
  } = {},
) {
  const model = scriptModel(...answers);
  const ctx = createRuntime();
  for (const [name, execute] of Object.entries(tools)) {
    ctx.tools.register(name, { description: name, parameters: { type: 'object' }, execute });
  }
  ctx.sessions.append('s', { type: 'system/message', content: 'You are an agent.' });
  ctx.sessions.append('s', { type: 'user/message', content: 'Do it.' });
  // Runs before the log is measured and before anyone listens, so what it appends or emits is not
  // counted as the turn's.
  prepare(ctx);
  const before = ctx.sessions.events('s').length;

  const events: HeardEvent[] = [];
  for (const name of EVENTS) {
    ctx.on(name, (payload: HeardEvent[1]) => events.push([name, payload] as HeardEvent));
  }
  // The options come last, so a test can replace any of the defaults, though llm only as a whole.
  const result = await runTurn(ctx, 's', {
    llm: {
      baseUrl: 'http://model.test/v1',
      apiKey: 'k',
      model: 'm',
      official: null,
      reasoningEffort: null,
      thinking: null,
    },
    llmStream: model.stream,
    llmRetryDelays: [0],
    ...options,
  });
  return {
    result,
    ctx,
    model,
    events,
    /** The payloads of one event, in order. */
    heard: <Name extends keyof ContextEvents>(name: Name) =>
      events.filter(([heard]) => heard === name).map(([, payload]) => payload as ContextEvents[Name]),
    /** What the turn has added to the session. */
    log: ctx.sessions.events('s').slice(before),
  };
}

/**
 * The compiler rejects a name that is no event, but doesn't notice one that is absent; such an
 * event would not be recorded.
 */
const EVENTS = [
  'agent/step-started',
  'agent/chunk',
  'agent/reasoning-chunk',
  'agent/tool-pending',
  'agent/content-replaced',
  'agent/tool-started',
  'agent/tool-finished',
  'agent/llm-retry',
  'agent/error',
  'agent/status',
  'agent/notification',
  'agent/notification-consumed',
  'agent/subagent-progress',
  'agent/turn-finished',
] as const satisfies (keyof ContextEvents)[];

/**
 * Never resolves; it rejects with the reason of the signal. A signal that has already been aborted
 * fires no further event, hence the check before listening.
 */
function aborted(signal: AbortSignal): Promise<never> {
  return new Promise((_, reject) => {
    const fail = () => reject(signal.reason);
    if (signal.aborted) fail();
    else signal.addEventListener('abort', fail, { once: true });
  });
}
