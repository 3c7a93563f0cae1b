import { isDeepStrictEqual } from 'node:util';
import type { WireMessage } from '../../llm/types.ts';
import { projectSessionEvents } from '../../session/log.ts';
import type { SessionEvent } from '../../session/types.ts';
import { fittingRecord, keepEnd } from '../../window/cut.ts';
import { getCheckpoint, getEvent, type StoredEvent } from '../store/index.ts';
import type { ConversationScope } from '../types.ts';
import { lastWords, latestUserEvent, openToolExchange, storedEvents } from './range.ts';
import { listEarlierSummaries, workingView } from './workingView.ts';

const ACTIVE_CONTEXT_PREFIX = '[Vantrel Active Context]';

const GUIDANCE =
  '以下是压缩后的当前工作视图，不是完整历史。用户最新的原文始终优先。recovery 的 nextStep 仍符合用户最新目标时，恢复后的第一个动作必须继续它，不得重做 verifiedDone 中已验证的工作；nextStep 是向用户汇报或请用户决定时，不得无故重新调查。已归档和已取代的任务不在此处，可用 search_conversation 查找，再按 originEventId 用 read_conversation 核对。';

/** What has no share of its own takes at most this share of the window, also after a change to a smaller model. */
const VIEW_SHARE = 0.2;
const OF_REVIEWS = 'durableId';
/** Where each thing was said takes as much room as the thing itself: in small windows a search has to do. */
const ROOM_FOR_IDS = 16_000;
const IDS = [
  ...['eventId', 'originEventId', 'startEventId', 'endEventId', 'segmentId', 'reviewedSegmentId', 'agentId'],
  ...['reviewedAt', 'createdAt', 'historyDirectory'],
];
/** The last answer before a summary takes at most this share. */
const ANSWER_SHARE = 1 / 6;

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

/** An answer that would leave no room loses its beginning: a question to the user stands at the end. */
function fitAnswer(event: StoredEvent, contextLimit: number): StoredEvent {
  if (event.type !== 'assistant/message') return event;
  return { ...event, content: keepEnd(event.content ?? '', Math.floor(contextLimit * ANSWER_SHARE)) };
}

function describeActiveContext(scope: ConversationScope, contextLimit: number): SessionEvent {
  const { durable, currentSegment, ...others } = workingView(scope, contextLimit);
  const { historyDirectory, ...work } = fittingRecord(others, Math.floor(contextLimit * VIEW_SHARE));
  const hasRoom = contextLimit >= ROOM_FOR_IDS;
  const shown = (summary: string) => (hasRoom ? summary : withoutSources(scope, summary));
  const view = {
    ...work,
    durable,
    currentSegment: currentSegment && { ...currentSegment, summary: shown(currentSegment.summary ?? '') },
    historyDirectory,
    earlierSummaries: listEarlierSummaries(scope, contextLimit).map(shown),
  };
  const leftOut = hasRoom ? [OF_REVIEWS] : [OF_REVIEWS, ...IDS];
  const json = JSON.stringify(view, (key, value) => (leftOut.includes(key) ? undefined : value));
  return {
    type: 'system/message',
    content: `${ACTIVE_CONTEXT_PREFIX}\n${GUIDANCE}\n${json}`,
    seq: 0,
    timestamp: currentSegment?.createdAt ?? '',
  };
}

/** Behind each fact, summaries name the event that tells it. */
const withoutSources = (scope: ConversationScope, summary: string): string =>
  summary.replace(/ ?\[([\da-f]{8}-[\da-f-]{27})\]/g, (source, id) => (getEvent(scope, id) ? '' : source));
