/*
 * Drives the loop of model calls and tool runs that makes up a turn. Each pass prepares a request,
 * calls the model, logs its answer, then runs or refuses the calls in it. One mutable `Turn`
 * carries the step number, texts, budget window and repeat guard through the helpers. The answer
 * has to be logged before its calls are handled, because their results are appended after it. A
 * pass ends the turn by returning a result, or goes round again, with a higher step only if the
 * answer had calls.
 */
import { AGENT_MAX_ITERATIONS } from '../../shared/rules/limits.ts';
import { hasOutput, type ModelAnswer, streamChat, withReasoningContract } from '../llm/index.ts';
import type { ToolCall, WireMessage } from '../llm/types.ts';
import type { RuntimeContext } from '../session/types.ts';
import {
  describeArgumentFault,
  findTextToolCalls,
  INVALID_ARGS_PLACEHOLDER,
  normalizeToolCalls,
  toWireCall,
} from '../toolWire/index.ts';
import { DEFAULT_CONTEXT_LIMIT } from '../window/tokens.ts';
import { openWindow } from './budget.ts';
import { drainInbox, joinSubagents, parentOf } from './deliveries.ts';
import { forceEnding } from './ending.ts';
import { startCompaction } from './intraCompaction.ts';
import { callModel } from './modelCall.ts';
import { prepareRequest, readTools } from './prepareRequest.ts';
import { endUnready, ensureReady, isContextStale } from './readiness.ts';
import { withoutRefusedPictures } from './refusedPictures.ts';
import { requestRenewal } from './renewal.ts';
import { openRepeatGuard } from './repeatGuard.ts';
import { openResultRoom } from './resultRoom.ts';
import { append, cancelTurn, endTurn, failTurn, isCancelled, raise, type Turn, timed } from './state.ts';
import { type AskedCall, loggedArguments, refuseCalls, runToolCalls } from './toolCalls.ts';
import type { TurnOptions, TurnResult } from './types.ts';

const STALE_CONTEXT =
  '上下文已重新压缩并完成回顾；这批基于旧上下文生成的调用未执行，请根据恢复状态重新决定下一步。';

/**
 * Runs one turn of an agent over a session that already holds the system prompt, the history and the new
 * message: the model answers, its tool calls are run, and so on until it answers without any.
 */
export async function runTurn(
  ctx: RuntimeContext,
  sessionId: string,
  options: TurnOptions,
): Promise<TurnResult> {
  // The `await` matters: without it the `finally` block would cancel subagents and close the inbox
  // as soon as the first step suspends, not when the turn is over. It also runs when a step
  // throws.
  try {
    return await runSteps(startTurn(ctx, sessionId, options));
  } finally {
    const parent = parentOf(options.toolMeta);
    if (parent) options.subagents?.cancelParent(...parent);
    options.inbox?.close();
  }
}

function startTurn(ctx: RuntimeContext, sessionId: string, options: TurnOptions): Turn {
  const turn: Turn = {
    ctx,
    sessionId,
    options,
    contextLimit: options.contextLimit || DEFAULT_CONTEXT_LIMIT,
    llmStream: withoutRefusedPictures(withReasoningContract(options.llmStream ?? streamChat)),
    now: options.now ?? Date.now,
    tools: [],
    request: [],
    step: 1,
    window: openWindow(options.maxIterations ?? AGENT_MAX_ITERATIONS),
    repeats: openRepeatGuard(options.initialLoopGuard),
    compaction: startCompaction(),
    text: '',
    thinking: '',
    trail: [],
    llmMs: 0,
    llmCalls: 0,
  };
  // Writes into the caller's own options object, so counts left there by an earlier turn with the
  // same options don't carry over.
  options.contextRuntime = { summaryFailures: 0, retryAt: 0 };
  readTools(turn);
  return turn;
}

async function runSteps(turn: Turn): Promise<TurnResult> {
  while (true) {
    const request = await prepareRequest(turn);
    // Anything but an array is a finished result: the turn ends here without a model call.
    if (!Array.isArray(request)) return request;

    turn.request = request;
    raise(turn, 'agent/step-started', { step: turn.step });
    const call = await timed(turn, () => callModel(turn, request));
    if (call.type === 'cancelled') {
      // The partial answer is logged without calls, since none of them will run and get a result.
      if (hasOutput(call.answer)) logAnswer(turn, call.answer, []);
      return cancelTurn(turn, turn.step, call.answer.text);
    }
    if (call.type === 'failed') {
      raise(turn, 'agent/error', { error: call.error.message });
      return failTurn(turn, turn.step, call.error);
    }

    const { answer } = call;
    // Has to come before the text is collected and logged, because it may cut calls out of
    // `answer.text`.
    const calls = readToolCalls(turn, answer, request);
    // With 'A' and then 'B' as answers, the text grows from '' to 'A' to 'A\n\nB'; a blank answer
    // adds no separator.
    if (answer.text.trim()) turn.text += (turn.text && '\n\n') + answer.text;
    logAnswer(turn, answer, calls);

    if (calls.length === 0) {
      // What has come in meanwhile is answered before the turn ends, and takes no step of its budget.
      if (drainInbox(turn) > 0 || (await joinSubagents(turn))) continue;
      // Waiting for subagents can take a while, so the signal is checked again before the turn
      // counts as finished.
      return isCancelled(turn) ? cancelTurn(turn, turn.step) : finish(turn, answer);
    }

    if (isContextStale(turn)) {
      const notReady = await ensureReady(turn);
      if (notReady) return endUnready(turn, turn.step, notReady);
      // The answer is already in the log, so each of its calls still gets a result; the refused
      // step counts against the budget.
      refuseCalls(turn, calls, STALE_CONTEXT);
      turn.step++;
      continue;
    }

    const asked: WireMessage = { role: 'assistant', content: answer.text, tool_calls: calls.map(toWireCall) };
    const outcome = await runToolCalls(turn, calls, openResultRoom(request, asked, turn));
    if (outcome === 'cancelled') return cancelTurn(turn, turn.step, answer.text);
    if (outcome === 'loop-breaker') return forceEnding(turn, 'loop-breaker');

    // Checked after the calls have run: with an end of 3, the tools of step 3 still run, and step
    // 4 needs a renewal.
    if (turn.step >= turn.window.end) {
      const renewal = turn.options.renewableBudget
        ? await timed(turn, () => requestRenewal(turn))
        : 'refused';
      if (renewal === 'refused') return forceEnding(turn, 'max-iterations');
      if (renewal !== 'renewed') return endUnready(turn, turn.step, renewal);
    }
    turn.step++;
  }
}

/** The calls of an answer, also those that the model wrote into its text; they are cut out of it. */
function readToolCalls(turn: Turn, answer: ModelAnswer, request: WireMessage[]): AskedCall[] {
  // The text is searched only if the answer has no proper calls, so the two kinds are never mixed.
  const found = answer.toolCalls.length === 0 ? findTextToolCalls(answer.text, request) : null;
  if (found && found.cleaned !== answer.text) {
    raise(turn, 'agent/content-replaced', { previous: answer.text, content: found.cleaned });
    answer.text = found.cleaned;
  }
  const written = found?.calls ?? answer.toolCalls;
  // Output that stops at the length limit can only have cut the last call: of three calls, just
  // index 2.
  const isCut = (index: number) => answer.finishReason === 'length' && index === written.length - 1;
  // Faults are looked up by index in `written`, which relies on normalizing to keep the number and
  // order of calls.
  return normalizeToolCalls(written, { prefix: `step-${turn.step}` }).map((call, index) => {
    const json = written[index]!.arguments;
    // A tool that can do without arguments would run without those that were still to come.
    const isUsable = call.arguments !== INVALID_ARGS_PLACEHOLDER && !(isCut(index) && !json);
    if (isUsable) return call;
    const fault = describeArgumentFault(json, isCut(index));
    console.warn(`[agentLoop] The arguments of ${call.name} are no whole JSON object: it isn't run`);
    // The call stays in the list so that it is logged and answered; `fault` makes `runToolCall`
    // return that text instead of executing the tool.
    return { ...call, arguments: INVALID_ARGS_PLACEHOLDER, fault };
  });
}

function logAnswer(turn: Turn, { text, reasoning, usage }: ModelAnswer, calls: ToolCall[]): void {
  append(turn, {
    type: 'assistant/message',
    // Some endpoints refuse an earlier answer that has neither text nor calls.
    content: text || (calls.length > 0 ? null : ''),
    ...(calls.length > 0 && {
      toolCalls: calls.map(call => ({ id: call.id, name: call.name, arguments: loggedArguments(call) })),
    }),
    ...(reasoning && { reasoning }),
    ...(usage && { usage }),
  });
}

/**
 * An empty finish reason becomes 'stop' in `reason`, while `finishReason` passes on what the model
 * gave. `runTurn` closes the inbox once more afterwards, so closing it twice must do no harm.
 */
function finish(turn: Turn, { text, finishReason, usage }: ModelAnswer): TurnResult {
  turn.options.inbox?.close();
  const reason = finishReason || 'stop';
  raise(turn, 'agent/turn-finished', { reason, steps: turn.step });
  return endTurn(turn, { reason, finishReason, steps: turn.step, content: turn.text || text, usage });
}
