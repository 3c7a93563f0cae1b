/*
 * Holds a private conversation with the model, round by round, until its review is accepted, the
 * turn is aborted or a step throws. A round fits the messages to the window, asks the model, books
 * the cost and adds the answer with the results of its calls. One `review` object carries the
 * budget, the pending correction and the acceptance from round to round, and each tool call
 * receives it. The store is told of the start before the first request, and of the end only after
 * acceptance.
 */
import { DEFAULT_CONTEXT_LIMIT, estimateTokens, totalMessageTokens } from '../../tokens.ts';
import { toWireCall } from '../../toolWire/index.ts';
import type { ModelAnswer } from '../../turn/answer.ts';
import type {
  CompactionStatus,
  ContextProtocol,
  ModelStream,
  RuntimeContext,
  ToolSchema,
  TurnOptions,
  WireMessage,
} from '../../types.ts';
import { beginReview, cancelReview, getSnapshot, isWorkingTask, resume } from '../store/index.ts';
import { ReviewBudget } from './budget.ts';
import { type Review, runReviewCall } from './calls.ts';
import { correctionTools } from './correction.ts';
import { callReviewModel, fitReview } from './modelCall.ts';
import { buildReviewPayload } from './payload.ts';
import {
  CONVERGE_NOW,
  FINISH_EXPECTED,
  REVIEW_SYSTEM_PROMPT,
  SOFT_REMINDER,
  TOOLS_EXPECTED,
} from './prompts.ts';
import { REVIEW_TOOL_SCHEMAS } from './tools.ts';

export type Readiness = Awaited<ReturnType<ContextProtocol['ensureContextReady']>>;

const system = (content: string): WireMessage => ({ role: 'system', content });

/**
 * Lets the model find out from the history where its work stands, before it goes on after a compaction. Its
 * messages are forgotten afterwards; what stays is the recovery in the store.
 */
export async function runContextReview(
  ctx: RuntimeContext,
  sessionId: string,
  options: TurnOptions,
  llmStream: ModelStream,
): Promise<Readiness> {
  const { signal, contextLimit = DEFAULT_CONTEXT_LIMIT, toolMeta: meta } = options;
  const scope = options.contextScope!;
  const setStatus = (status: CompactionStatus) => ctx.raise('agent/status', { sessionId, status, meta });
  beginReview(scope);
  // Lives for this one run. The share for reading is 35% of the window, which makes 44,800 tokens
  // of 128,000.
  const review: Review = {
    scope,
    budget: new ReviewBudget(options.reviewLimits),
    readBudget: Math.floor(contextLimit * 0.35),
    isConverging: false,
    correction: null,
    isAccepted: false,
  };
  let finalAttempts = 0;
  let messages = [
    system(REVIEW_SYSTEM_PROMPT),
    {
      role: 'user' as const,
      content: buildReviewPayload(scope, ctx.sessions.events(sessionId), contextLimit),
    },
  ] as WireMessage[];
  logStart(review);
  setStatus('compacting_reviewing');
  try {
    while (!review.isAccepted) {
      if (signal?.aborted) return { reason: 'cancelled' };
      // Convergence is a one-way switch: the flag keeps the instruction from being added again in
      // later rounds, and from here on the pending correction decides which tools are offered.
      if (!review.isConverging && review.budget.finalizeReached) {
        review.isConverging = true;
        messages.push(system(CONVERGE_NOW));
        console.log(`[agentLoop] 上下文回顾进入收敛阶段: ${costOf(review)}`);
      }
      if (review.isConverging) finalAttempts++;

      const tools = review.isConverging ? correctionTools(review.correction) : REVIEW_TOOL_SCHEMAS;
      // The fitted messages replace the old ones, so what was taken out to make room stays out in
      // later rounds.
      messages = fitReview(messages, tools, contextLimit);
      const answer = await callReviewModel(messages, tools, llmStream, options);
      // The estimate is handed over as a function, so it costs nothing unless the budget calls it.
      review.budget.noteModel(answer.usage, () => totalMessageTokens(messages) + estimateTokens(answer.text));
      messages = [...messages, ...answerModel(review, answer, tools)];
    }
    // The abort may have come during the very call that got the review accepted; the work must not
    // be resumed then.
    if (signal?.aborted) return { reason: 'cancelled' };
    resume(scope);
    console.log(`[agentLoop] 上下文回顾完成: ${costOf(review)} finalAttempts=${finalAttempts}`);
    return { ok: true };
  } catch (error) {
    // An abort during a request can surface as an exception, so the signal is asked first.
    // Otherwise a cancelled turn would be reported as a failed recovery.
    if (signal?.aborted) {
      cancelReview(scope);
      return { reason: 'cancelled' };
    }
    const { message } = error as Error;
    console.warn('[agentLoop] 上下文回顾失败:', message);
    return { reason: 'error', error: `上下文恢复未完成，未执行任何后续业务工具：${message}` };
  } finally {
    setStatus('compacting_done');
  }
}

/** The model's answer as a message, the results of its calls, and what it has to be told. */
function answerModel(review: Review, { text, toolCalls }: ModelAnswer, tools: ToolSchema[]): WireMessage[] {
  if (toolCalls.length === 0) {
    // Plain text in answer to a `locate` correction gives that correction up, so the next round
    // chooses its tools without it.
    if (review.correction?.type === 'locate') {
      console.log('[agentLoop] 回顾收敛未提交 finish_review，继续恢复');
      review.correction = null;
    }
    const reminder = review.isConverging ? FINISH_EXPECTED : TOOLS_EXPECTED;
    return [{ role: 'assistant', content: text }, system(reminder)];
  }
  const results = toolCalls.map<WireMessage>(call => ({
    role: 'tool',
    tool_call_id: call.id,
    content: JSON.stringify(runReviewCall(review, call, tools)),
  }));
  // The reminder is asked for last: while the review converges, or once it is accepted,
  // `takeReminder` isn't even called.
  const remind = !review.isConverging && !review.isAccepted && review.budget.takeReminder();
  // The results directly follow the message with their calls, as the chat protocol demands; the
  // reminder has to wait until after them.
  return [
    { role: 'assistant', content: text || null, tool_calls: toolCalls.map(toWireCall) },
    ...results,
    ...(remind ? [system(SOFT_REMINDER)] : []),
  ];
}

function costOf({ budget }: Review): string {
  const { calls, steps, tokens, searchCalls, readCalls, readEventIds, elapsedMs } = budget;
  const figures = {
    calls,
    steps,
    tokens,
    searchCalls,
    readCalls,
    uniqueReadEvents: readEventIds.size,
    elapsedMs,
  };
  return Object.entries(figures)
    .map(([name, value]) => `${name}=${value}`)
    .join(' ');
}

function logStart({ scope }: Review): void {
  const { tasks, recovery } = getSnapshot(scope);
  const working = tasks.filter(isWorkingTask).length;
  console.log(
    `[agentLoop] 上下文回顾开始: workingTasks=${working} coldTasks=${tasks.length - working} verifiedDone=${recovery?.verifiedDone.length ?? 0}`,
  );
}
