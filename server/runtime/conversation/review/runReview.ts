import { t } from '../../../i18n/index.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { type ModelAnswer, retryFacts, translateLlmError } from '../../llm/index.ts';
import type { ModelStream, ToolSchema, WireMessage } from '../../llm/types.ts';
import type { CompactionStatus, RuntimeContext } from '../../session/types.ts';
import { toWireCall } from '../../toolWire/index.ts';
import type { ConversationProtocol, TurnOptions } from '../../turn/types.ts';
import { DEFAULT_CONTEXT_LIMIT, estimateTokens, totalMessageTokens } from '../../window/tokens.ts';
import {
  beginReview,
  type ContextSnapshot,
  cancelReview,
  getSnapshot,
  isWorkingTask,
  resume,
} from '../store/index.ts';
import { ReviewBudget } from './budget.ts';
import { type Review, runReviewCall } from './calls.ts';
import { carryOver } from './carryOver.ts';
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

/**
 * Enough to be refused four times, and to search, read and submit anew after each. A model that has not come to an
 * end by then never will, while the user waits and pays for each request.
 */
const MAX_FINAL_ATTEMPTS = 16;
/** The same goes for one that only talks, although it is told each time to call a tool. */
const MAX_ANSWERS_WITHOUT_CALLS = 4;
/** And for one that hands in the same again and again, such as ids that there aren't. */
const MAX_SAME_SUBMISSIONS = 4;

export type Readiness = Awaited<ReturnType<ConversationProtocol['ensureContextReady']>>;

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
  const events = ctx.sessions.events(sessionId);
  beginReview(scope);
  const review: Review = {
    scope,
    budget: new ReviewBudget(options.reviewLimits),
    contextLimit,
    readBudget: Math.floor(contextLimit * 0.35),
    isConverging: false,
    finalAttempts: 0,
    correction: null,
    isAccepted: false,
  };
  logStart(review);
  setStatus('compacting_reviewing');
  let hasGivenUp = false;
  /** The next review would fare no better: the chat goes on from the last result and the summary. */
  const giveUp = () => {
    hasGivenUp = true;
    throw new Error(t('chat.noReview'));
  };
  try {
    let messages: WireMessage[] = [
      system(REVIEW_SYSTEM_PROMPT),
      { role: 'user', content: buildReviewPayload(scope, events, contextLimit) },
    ];
    let answersWithoutCalls = 0;
    let submissions: string[] = [];
    while (!review.isAccepted) {
      signal?.throwIfAborted();
      if (converges(review)) messages.push(system(CONVERGE_NOW));
      if (review.isConverging && review.finalAttempts++ === MAX_FINAL_ATTEMPTS) giveUp();

      const tools = review.isConverging ? correctionTools(review.correction) : REVIEW_TOOL_SCHEMAS;
      messages = fitReview(messages, tools, contextLimit);
      const answer = await callReviewModel(messages, tools, llmStream, options, {
        onRetry: retry => ctx.raise('agent/llm-retry', { sessionId, meta, ...retryFacts(retry) }),
        onRecovered: () => ctx.raise('agent/llm-recovered', { sessionId, meta }),
      });
      review.budget.noteModel(answer.usage, () => totalMessageTokens(messages) + estimateTokens(answer.text));
      answersWithoutCalls = answer.toolCalls.length > 0 ? 0 : answersWithoutCalls + 1;
      if (answersWithoutCalls === MAX_ANSWERS_WITHOUT_CALLS) giveUp();
      messages = [...messages, ...answerModel(review, answer, tools)];
      const submitted = answer.toolCalls.findLast(({ name }) => name === 'finish_review')?.arguments;
      submissions =
        submitted === undefined ? [] : [...submissions.filter(one => one === submitted), submitted];
      if (!review.isAccepted && submissions.length === MAX_SAME_SUBMISSIONS) giveUp();
    }
    signal?.throwIfAborted();
    resume(scope);
    console.log(`[agentLoop] 上下文回顾完成: ${costOf(review)}`);
    return { ok: true };
  } catch (error) {
    if (!review.isAccepted && (review.isConverging || hasGivenUp || refusesReviews(error)))
      carryOver(scope, events);
    if (signal?.aborted) {
      cancelReview(scope);
      return { reason: 'cancelled' };
    }
    const { message } = error as Error;
    console.warn('[agentLoop] 上下文回顾失败:', message);
    if (hasGivenUp && getSnapshot(scope).phase === 'READY') {
      resume(scope);
      return { ok: true };
    }
    const text = `上下文恢复未完成，未执行任何后续业务工具：${message}`;
    const name = { code: 'REVIEW_FAILED', details: { reason: translateLlmError(error) } };
    return { reason: 'error', error: new Refusal(500, text, { ...name, cause: error }) };
  } finally {
    setStatus('compacting_done');
  }
}

/** A provider that takes no such request, as for a model without tools, would refuse the next review too. */
function refusesReviews(error: unknown): boolean {
  return [400, 404, 413, 422].includes((error as { status?: number }).status ?? 0);
}

/** Whether a limit has just been reached from which on the model has to come to an end. */
function converges(review: Review): boolean {
  if (review.isConverging || !review.budget.finalizeReached) return false;
  review.isConverging = true;
  console.log(`[agentLoop] 上下文回顾进入收敛阶段: ${costOf(review)}`);
  return true;
}

/** The model's answer as a message, the results of its calls, and what it has to be told. */
function answerModel(review: Review, { text, toolCalls }: ModelAnswer, tools: ToolSchema[]): WireMessage[] {
  if (toolCalls.length === 0) {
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
  const remind = !review.isConverging && !review.isAccepted && review.budget.takeReminder();
  return [
    { role: 'assistant', content: text || null, tool_calls: toolCalls.map(toWireCall) },
    ...results,
    ...(remind ? [system(SOFT_REMINDER)] : []),
  ];
}

function costOf({ scope, budget, finalAttempts }: Review): string {
  const { calls, steps, tokens, searchCalls, readCalls, readEventIds, elapsedMs } = budget;
  const counts = `calls=${calls} steps=${steps} tokens=${tokens} searchCalls=${searchCalls} readCalls=${readCalls}`;
  const evidence = `uniqueReadEvents=${readEventIds.size} ${countTasks(getSnapshot(scope))}`;
  return `${counts} ${evidence} finalAttempts=${finalAttempts} elapsedMs=${elapsedMs}`;
}

function countTasks({ tasks }: ContextSnapshot): string {
  const working = tasks.filter(isWorkingTask).length;
  return `workingTasks=${working} coldTasks=${tasks.length - working}`;
}

function logStart({ scope }: Review): void {
  const snapshot = getSnapshot(scope);
  const done = snapshot.recovery?.verifiedDone.length ?? 0;
  console.log(`[agentLoop] 上下文回顾开始: ${countTasks(snapshot)} verifiedDone=${done}`);
}
