import type { ToolCall, ToolSchema } from '../../llm/types.ts';
import { readArguments } from '../../tools/index.ts';
import { INVALID_ARGS_PLACEHOLDER } from '../../toolWire/index.ts';
import { workingView } from '../segment/workingView.ts';
import { type Citation, citedEventIds, completeReview, getSnapshot } from '../store/index.ts';
import type { ConversationScope } from '../types.ts';
import type { ReviewBudget } from './budget.ts';
import { afterFailedRead, afterRead, afterSearch, type Correction, correctionFor } from './correction.ts';
import { validateRecovery } from './recovery.ts';
import { executeReadOnlyTool, FINISH_TOOL, READ_TOOL, REVIEW_TOOL_SCHEMAS, SEARCH_TOOL } from './tools.ts';

/** A review under way. */
export interface Review {
  readonly scope: ConversationScope;
  readonly budget: ReviewBudget;
  readonly contextLimit: number;
  /** The largest answer of a read, in tokens. */
  readonly readBudget: number;
  /** No longer looking around: the model has to submit what it has. */
  isConverging: boolean;
  finalAttempts: number;
  correction: Correction;
  isAccepted: boolean;
}

const nameOf = (tool: ToolSchema) => tool.function.name;

/** Runs one tool call of the review's model and answers what the model gets to see. */
export function runReviewCall(review: Review, call: ToolCall, offered: ToolSchema[]): object {
  if (review.isAccepted) return { error: '回顾已完成，本调用未执行' };
  const isReviewTool = REVIEW_TOOL_SCHEMAS.some(tool => nameOf(tool) === call.name);
  if (isReviewTool && !offered.some(tool => nameOf(tool) === call.name))
    return { error: `REVIEW_TOOL_NOT_ALLOWED_IN_CURRENT_STAGE:${call.name}` };
  if (call.arguments === INVALID_ARGS_PLACEHOLDER) return { error: '工具参数 JSON 非法' };

  review.budget.calls++;
  const args = JSON.parse(call.arguments);
  try {
    if (call.name === nameOf(FINISH_TOOL)) return submit(review, args);
    const parameters = offered.find(tool => nameOf(tool) === call.name)?.function.parameters;
    return lookUp(review, call.name, parameters ? readArguments({ parameters }, args) : args);
  } catch (error) {
    return { error: (error as Error).message };
  }
}

function submit(review: Review, submission: object): object {
  try {
    const news = withoutKnown(review.scope, submission);
    review.budget.assertEvidenceRead(news);
    const { tasks: shownTasks } = workingView(review.scope, review.contextLimit);
    completeReview(review.scope, validateRecovery(review.scope, news, shownTasks));
  } catch (error) {
    console.warn('[agentLoop] finish_review 未通过:', (error as Error).message);
    if (review.isConverging) review.correction = correctionFor(error as Error);
    throw error;
  }
  review.isAccepted = true;
  return { ok: true, phase: 'READY' };
}

/** What outlives tasks stays by itself: a model that hands it in once more needn't have read it again. */
function withoutKnown(scope: ConversationScope, submission: { durable?: unknown }): object {
  const { durable } = submission;
  if (!Array.isArray(durable)) return submission;
  const known = getSnapshot(scope).durable;
  const isKnown = (entry?: Citation) =>
    known.some(({ text, eventId }) => text === entry?.text && eventId === entry.eventId);
  return { ...submission, durable: durable.filter(entry => !isKnown(entry)) };
}

function lookUp(review: Review, name: string, args: Record<string, unknown>): object {
  const { scope, budget, readBudget } = review;
  try {
    const result = executeReadOnlyTool(scope, name, args, { tokenBudget: readBudget });
    const found = citedEventIds(result);
    if (name === nameOf(SEARCH_TOOL)) {
      budget.observe('search', found);
      review.correction = afterSearch(review.correction);
    } else {
      budget.observe('read', found);
      review.correction = afterRead(review.correction, budget.readEventIds);
    }
    return result;
  } catch (error) {
    if (name === nameOf(READ_TOOL)) review.correction = afterFailedRead(review.correction, error as Error);
    throw error;
  }
}
