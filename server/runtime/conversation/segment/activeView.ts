import { isDeepStrictEqual } from 'node:util';
import type { WireMessage } from '../../llm/types.ts';
import { projectSessionEvents } from '../../session/log.ts';
import type { SessionEvent } from '../../session/types.ts';
import { fitting, fittingJson, keepEnd } from '../../window/cut.ts';
import { estimateTokens } from '../../window/tokens.ts';
import {
  type Citation,
  type ContextSnapshot,
  getCheckpoint,
  getSnapshot,
  isWorkingTask,
  listSummaries,
  listSummarised,
  type StoredEvent,
  type TaskRecord,
} from '../store/index.ts';
import type { ConversationScope } from '../types.ts';
import { lastWords, latestUserEvent, openToolExchange, storedEvents } from './range.ts';

const ACTIVE_CONTEXT_PREFIX = '[Vantrel Active Context]';

const GUIDANCE =
  '以下是压缩后的当前工作视图，不是完整历史。用户最新的原文始终优先。recovery 的 nextStep 仍符合用户最新目标时，恢复后的第一个动作必须继续它，不得重做 verifiedDone 中已验证的工作；nextStep 是向用户汇报或请用户决定时，不得无故重新调查。已归档和已取代的任务不在此处，可用 search_conversation 查找，再按 originEventId 用 read_conversation 核对。';

/** Every request pays for what the user has said for good, and for earlier summaries: neither takes more than this. */
const MOST_TOKENS = 12_000;
/** What the user has said for good takes at most this share of the window, */
const DURABLE_SHARE = 0.3;
/** and the rest of the view this one, also after a change to a smaller model. */
const VIEW_SHARE = 0.25;
/** Of that, the tasks take so much of the window at most. */
const TASKS_SHARE = 0.15;
/** The last answer before a summary takes at most this share. */
const ANSWER_SHARE = 1 / 6;
/** Earlier summaries take at most this share of what a window has beyond a small one. */
const EARLIER_SHARE = 1 / 4;
const SMALL_WINDOW = 8192;
/** Some 160 tokens each, in every request. */
const MAX_DIRECTORY_ENTRIES = 24;
/** A small window has room for few. */
const WINDOW_TOKENS_PER_ENTRY = 8000;

/** The conversation as the model sees it: where things stand, then the events that no summary covers. */
export function projectEvents(
  scope: ConversationScope,
  events: SessionEvent[],
  contextLimit: number,
): SessionEvent[] {
  const { activeSegment } = getCheckpoint(scope);
  if (!activeSegment) return events;
  const stored = storedEvents(events);
  const isOpen = (event: StoredEvent) => event.seq > activeSegment.endSeq;
  const summarised = stored.filter(event => !isOpen(event));
  const pinned = new Set([...lastWords(summarised), latestUserEvent(stored)]);
  const retained = [
    ...summarised.filter(event => pinned.has(event)).map(event => fitAnswer(event, contextLimit)),
    ...stored.filter(isOpen),
  ];
  const isStored = new Set<SessionEvent>(stored);
  return [
    ...events.filter(event => !isStored.has(event)),
    describeActiveContext(scope, contextLimit),
    ...retained,
  ];
}

/** Throws when a request has lost what the model must not work without. */
export function validateProjectedMessages(
  scope: ConversationScope,
  events: SessionEvent[],
  messages: WireMessage[],
): void {
  const { activeSegment, recovery } = getCheckpoint(scope);
  if (!activeSegment) return;
  const stored = storedEvents(events);
  const latestUser = latestUserEvent(stored);
  if (latestUser) {
    const [sent] = projectSessionEvents([latestUser]);
    const isThere = messages.some(
      ({ role, content }) => role === 'user' && isDeepStrictEqual(content, sent?.content),
    );
    if (!isThere) throw new Error('LATEST_USER_REMOVED_BY_CONTEXT_GUARD');
  }
  const isActiveContext = ({ content }: WireMessage) =>
    typeof content === 'string' && content.startsWith(ACTIVE_CONTEXT_PREFIX);
  if (recovery && !messages.some(isActiveContext)) throw new Error('ACTIVE_STATE_REMOVED_BY_CONTEXT_GUARD');

  const sentCalls = new Set(messages.flatMap(message => message.tool_calls ?? []).map(call => call.id));
  const [opening] = openToolExchange(stored);
  const calls = opening?.type === 'assistant/message' ? (opening.toolCalls ?? []) : [];
  if (!calls.every(call => sentCalls.has(call.id)))
    throw new Error('OPEN_TOOL_EXCHANGE_REMOVED_BY_CONTEXT_GUARD');
}

/** The newest closed parts of the conversation. A search finds the others. */
export function historyDirectory(scope: ConversationScope, contextLimit: number): object[] {
  const limit = Math.min(MAX_DIRECTORY_ENTRIES, Math.ceil(contextLimit / WINDOW_TOKENS_PER_ENTRY));
  return listSummarised(scope, limit).map(({ agentId: _, createdAt: __, ...entry }) => entry);
}

/** The review's result without the lists that are kept apart from it. */
export function withoutLists({ recovery }: ContextSnapshot): object | null {
  if (!recovery) return null;
  const { tasks: _, durable: __, ended: ___, ...rest } = recovery;
  return rest;
}

/** What the agent works on, as far as there is room; a search finds the others. */
export function newestTasks({ tasks }: ContextSnapshot, contextLimit: number): TaskRecord[] {
  return fitting(tasks.filter(isWorkingTask), contextLimit * TASKS_SHARE);
}

/** The newest of what the user has said for good, with the numbers by which a review ends them. A search finds the others. */
export function newestDurable(
  { durable }: ContextSnapshot,
  contextLimit: number,
): (Citation & { durableId: number })[] {
  const numbered = durable.map((entry, index) => ({ durableId: index + 1, ...entry }));
  return fitting(numbered.reverse(), Math.min(contextLimit * DURABLE_SHARE, MOST_TOKENS)).reverse();
}

/** An answer that would leave no room loses its beginning: a question to the user stands at the end. */
function fitAnswer(event: StoredEvent, contextLimit: number): StoredEvent {
  if (event.type !== 'assistant/message') return event;
  return { ...event, content: keepEnd(event.content ?? '', Math.floor(contextLimit * ANSWER_SHARE)) };
}

/** What was said before the part that the newest summary covers, as far as there is room, oldest first. */
function listEarlierSummaries(scope: ConversationScope, contextLimit: number): string[] {
  const [, ...earlier] = listSummaries(scope, MAX_DIRECTORY_ENTRIES);
  let left = Math.min((contextLimit - SMALL_WINDOW) * EARLIER_SHARE, MOST_TOKENS);
  const end = earlier.findIndex(summary => {
    left -= estimateTokens(summary);
    return left < 0;
  });
  return (end < 0 ? earlier : earlier.slice(0, end)).reverse();
}

function describeActiveContext(scope: ConversationScope, contextLimit: number): SessionEvent {
  const snapshot = getSnapshot(scope);
  const durable = newestDurable(snapshot, contextLimit).map(({ durableId: _, ...entry }) => entry);
  const earlierSummaries = listEarlierSummaries(scope, contextLimit);
  const state = {
    phase: snapshot.phase,
    recovery: withoutLists(snapshot),
    tasks: newestTasks(snapshot, contextLimit),
    durable,
    currentSegment: snapshot.activeSegment,
    historyDirectory: historyDirectory(scope, contextLimit),
    earlierSummaries,
  };
  const withOwnShare = estimateTokens(JSON.stringify([durable, earlierSummaries]));
  const budget = Math.floor(contextLimit * VIEW_SHARE) + withOwnShare;
  const json = fittingJson(state, budget);
  return {
    type: 'system/message',
    content: `${ACTIVE_CONTEXT_PREFIX}\n${GUIDANCE}\n${json}`,
    seq: 0,
    timestamp: snapshot.activeSegment?.createdAt ?? '',
  };
}
