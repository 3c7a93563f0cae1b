import type { SummaryCall } from '../../compaction/index.ts';
import { requestSummary, summaryInputCap } from '../../compaction/index.ts';
import { needsReasoning } from '../../llm/index.ts';
import { projectSessionEvents } from '../../session/log.ts';
import type { SessionEvent } from '../../session/types.ts';
import { inPieces, keepEnds } from '../../window/cut.ts';
import {
  DEFAULT_CONTEXT_LIMIT,
  estimateTokens,
  eventTokens,
  totalMessageTokens,
} from '../../window/tokens.ts';
import {
  type Checkpoint,
  commitSegment,
  createPendingSegment,
  dropPendingSegment,
  getCheckpoint,
  type StoredEvent,
  summarisedUpTo,
} from '../store/index.ts';
import type { ConversationScope } from '../types.ts';
import { outline } from './outline.ts';
import { segmentPrompt } from './prompt.ts';
import { formatRange, selectRange, storedEvents } from './range.ts';
import { listLeavingSummaries, SUMMARY_SHARE } from './workingView.ts';

/** A conversation that took this share of what instructions and tools leave calls for a summary. */
const THRESHOLD_RATIO = 0.65;
/** Some providers count instructions and tools up to so much higher than we do. */
const COUNTED_HIGHER = 1.3;
/**
 * A summary and the review it calls for cost three requests and more. What is summarised has to take this share of the
 * window, or little would be won and the next step would call for another.
 */
const WORTH_RATIO = 0.25;
/**
 * The same where the provider still says that the window is full behind a summary: it may count instructions and tools
 * much higher.
 */
const COUNTED_RATIO = 0.1;
/** The same where the next request doesn't fit. */
const NEEDED_RATIO = 0.05;
/** What stands for a summary that the model couldn't make takes at most this share of the window. */
const OUTLINE_SHARE = 0.1;

interface Compaction extends SummaryCall {
  scope: ConversationScope;
  events: SessionEvent[];
  contextLimit?: number;
  /** In tokens; more than this calls for a summary. */
  historyBudget?: number;
  /** What the tools take of the window. */
  toolTokens?: number;
  /** The next request doesn't fit. */
  isFull?: boolean;
  /** Summarises whatever there is, also the latest turn. */
  force?: boolean;
  /** Told true when the work starts and false when it ends. */
  onStatus?: (isWorking: boolean) => void;
}

/**
 * Closes the oldest open part of a plain chat with a summary when the chat has grown too large, or when an
 * earlier summary of it failed. Throws when this one fails; the part is then tried again next time.
 */
export async function maybeCompact(options: Compaction): Promise<{
  /** Whether a review is due before the agent may go on. */
  needsReview: boolean;
  /** Set when one was made. */
  summary?: string;
}> {
  const { scope, events, contextLimit = DEFAULT_CONTEXT_LIMIT, force = false, onStatus = () => {} } = options;
  const checkpoint = getCheckpoint(scope);
  if (checkpoint.phase !== 'RUNNING') return { needsReview: true };
  if (!force && !checkpoint.pendingSegment && !isOverBudget(options, checkpoint))
    return { needsReview: false };

  const inputCap = Math.max(1024, summaryInputCap(contextLimit));
  const range = selectRange(events, {
    pending: checkpoint.pendingSegment,
    summarisedUpTo: summarisedUpTo(scope),
    inputCap,
    force,
  });
  const [first, last] = [range[0], range.at(-1)];
  if (!first || !last) return { needsReview: false };
  if (!force && !checkpoint.pendingSegment && !isWorthIt(range, options, checkpoint))
    return { needsReview: false };

  onStatus(true);
  try {
    const { segmentId } = createPendingSegment(scope, {
      startSeq: first.seq,
      startEventId: first.eventId,
      endSeq: last.seq,
      endEventId: last.eventId,
    });
    // No request would tell of them any more.
    const leaving = listLeavingSummaries(scope, contextLimit).join('\n\n');
    const summary = await summarise(range, inputCap, leaving, options).catch(error => {
      // It can't wait for a better one: without any, these words would be missing from the next request.
      if (!options.isFull || options.signal?.aborted) throw error;
      console.warn('[contextCompaction] 分段摘要失败，改用各条消息的开头:', error.message);
      const kept = keepEnds(leaving, Math.floor(contextLimit * SUMMARY_SHARE));
      return joined(kept, outline(range, contextLimit * OUTLINE_SHARE));
    });
    options.signal?.throwIfAborted();
    commitSegment(scope, segmentId, summary);
    return { needsReview: true, summary };
  } catch (error) {
    // The user wanted this summary, and no longer does.
    if (force && options.signal?.aborted) dropPendingSegment(scope);
    console.warn('[contextCompaction] 分段摘要或提交失败:', (error as Error).message);
    throw error;
  } finally {
    onStatus(false);
  }
}

function isOverBudget(options: Compaction, { activeSegment }: Checkpoint): boolean {
  const { events, historyBudget = Infinity, isFull } = options;
  const open = storedEvents(events).filter(event => event.seq > (activeSegment?.endSeq ?? 0));
  return isFull || sizeOf(open, options) > historyBudget || hasFilledWindow(open, options);
}

function isWorthIt(range: StoredEvent[], options: Compaction, { activeSegment }: Checkpoint): boolean {
  const { contextLimit = DEFAULT_CONTEXT_LIMIT, isFull } = options;
  const size = sizeOf(range, options);
  if (isFull) return size >= contextLimit * NEEDED_RATIO;
  if (hasFilledWindow(range, options)) return !activeSegment || size >= contextLimit * COUNTED_RATIO;
  return size >= contextLimit * WORTH_RATIO;
}

/** Whether the provider counted so many tokens that the estimates must be too low for this conversation. */
function hasFilledWindow(
  conversation: StoredEvent[],
  { events, toolTokens = 0, contextLimit = DEFAULT_CONTEXT_LIMIT }: Compaction,
): boolean {
  const last = conversation.findLast(event => event.type === 'assistant/message' && event.usage);
  const { prompt_tokens: counted = 0 } = (last?.type === 'assistant/message' && last.usage) || {};
  if (counted >= contextLimit) return true;
  // No summary makes instructions and tools smaller.
  const instructions = projectSessionEvents(events.filter(event => !event.eventId));
  const fixed = totalMessageTokens(instructions) + toolTokens;
  return counted - fixed * COUNTED_HIGHER >= (contextLimit - fixed) * THRESHOLD_RATIO;
}

/** What events take of a request: most models aren't sent their earlier reasoning. */
function sizeOf(events: StoredEvent[], { llm }: Compaction): number {
  const isReasoningSent = needsReasoning(llm);
  const sent = (event: StoredEvent) =>
    event.type === 'assistant/message' && !isReasoningSent ? { ...event, reasoning: undefined } : event;
  return events.reduce((sum, event) => sum + eventTokens(sent(event)), 0);
}

async function summarise(
  range: StoredEvent[],
  inputCap: number,
  leaving: string,
  call: Compaction,
): Promise<string> {
  const [first, ...others] = range;
  if (first?.type === 'tool/result' && others.length === 0 && eventTokens(first) > inputCap)
    return joined(leaving, pointTo(first));

  const startedAt = Date.now();
  const span = `${first?.seq}-${range.at(-1)?.seq}`;
  console.log(`[contextCompaction] 分段摘要开始: events=${range.length} range=${span}`);
  const summary = await sumUp(formatRange(range, inputCap), leaving, inputCap, call);
  const elapsedMs = Date.now() - startedAt;
  console.log(
    `[contextCompaction] 分段摘要完成: range=${span} chars=${summary.length} elapsedMs=${elapsedMs}`,
  );
  return summary;
}

async function sumUp(parts: string[], leaving: string, inputCap: number, call: Compaction): Promise<string> {
  const shownTokens = Math.floor((call.contextLimit ?? DEFAULT_CONTEXT_LIMIT) * SUMMARY_SHARE);
  const questions = questionsFor(parts, leaving, inputCap + shownTokens);
  const maxLength = Math.floor(shownTokens / questions.length);
  const summaries: string[] = [];
  for (const { input, hasLeaving } of questions) {
    const { text, failure } = await requestSummary(segmentPrompt(maxLength, { hasLeaving }), input, call);
    if (failure) throw new Error(failure);
    summaries.push(text);
  }
  const summary = joined(...summaries);
  // Models write more than they are told to, and together that may be more than a request shows.
  const isShownWhole = questions.length === 1 || estimateTokens(summary) <= shownTokens;
  return isShownWhole || estimateTokens(summary) > inputCap ? summary : sumUp([], summary, inputCap, call);
}

/** What the model is asked to sum up, one request after the other: nearly always a single one. */
function questionsFor(
  parts: string[],
  leaving: string,
  mostTokens: number,
): { input: string; hasLeaving: boolean }[] {
  const ofEvents = parts.map(part => `待压缩的新事件区间：\n${part}`);
  const last = ofEvents.pop() ?? '';
  const [beside = '', ...others] = inPieces(leaving, mostTokens - estimateTokens(last));
  return [
    ...ofEvents.map(input => ({ input, hasLeaving: false })),
    { input: joined(last, beside && ofLeaving(beside)), hasLeaving: beside !== '' },
    ...others.map(piece => ({ input: ofLeaving(piece), hasLeaving: true })),
  ];
}

const ofLeaving = (summaries: string) => `即将消失的旧摘要：\n${summaries}`;

const joined = (...texts: string[]): string => texts.filter(text => text).join('\n\n');

/** What stands for the result of a tool that is too large for any summary. */
function pointTo(event: Extract<StoredEvent, { type: 'tool/result' }>): string {
  const text = event.rawContent ?? event.content ?? '';
  return `[确定性分段] 事件 ${event.eventId}（${event.type}，${text.length} 字符）超过单次摘要输入上限；原文未并入其他摘要，可用 read_conversation 按事件 ID 分段读取。`;
}
