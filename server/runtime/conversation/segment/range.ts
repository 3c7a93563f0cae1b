import type { SessionEvent } from '../../session/types.ts';
import { estimateTokens } from '../../window/tokens.ts';
import type { ContextSegment, StoredEvent } from '../store/index.ts';

/** Those of the conversation; the prompts that are built afresh for every turn are none of them. */
export function storedEvents(events: SessionEvent[]): StoredEvent[] {
  return events.filter(
    (event): event is StoredEvent => Boolean(event.eventId) && Number.isInteger(event.seq),
  );
}

export function latestUserEvent(events: StoredEvent[]): StoredEvent | undefined {
  return events.findLast(event => event.type === 'user/message');
}

/** The last tool calls since the user spoke, with everything that followed them. */
export function openToolExchange(events: StoredEvent[]): StoredEvent[] {
  const start = events.findLastIndex(event => callsTools(event) || event.type === 'user/message');
  const opening = events[start];
  return opening && callsTools(opening) ? events.slice(start) : [];
}

/** What stays readable word for word of a conversation that was summarised: its last answer, and what came behind. */
export function lastWords(summarised: StoredEvent[]): StoredEvent[] {
  const answer = summarised.findLast(
    event => event.type === 'assistant/message' && event.content && !callsTools(event),
  );
  const user = latestUserEvent(summarised);
  return [answer, user && user.seq > (answer?.seq ?? 0) ? user : undefined].filter(
    event => event !== undefined,
  );
}

interface Selection {
  /** A part whose summary failed earlier is taken up again. */
  pending: ContextSegment | null;
  /** The last event that a summary covers. */
  summarisedUpTo: number;
  /** In tokens of the formatted range. */
  inputCap: number;
  /** Also takes the latest turn of the user. */
  force: boolean;
}

/**
 * The oldest events that no summary covers, as many as one summary can read. It never parts tool calls from
 * their results; a single exchange that is too large is taken alone. Empty when there is nothing to take.
 */
export function selectRange(events: SessionEvent[], selection: Selection): StoredEvent[] {
  const { pending, summarisedUpTo, inputCap, force } = selection;
  const stored = storedEvents(events);
  const open = stored.filter(event => event.seq > summarisedUpTo);
  if (pending && pending.startSeq === open[0]?.seq) {
    const range = open.filter(event => event.seq <= pending.endSeq);
    if (range.at(-1)?.seq !== pending.endSeq) throw new Error('PENDING_SEGMENT_SOURCE_UNAVAILABLE');
    return range;
  }

  const latestUser = latestUserEvent(stored);
  if (!latestUser) return [];
  const inFlight = openToolExchange(stored)[0] ?? latestUser;
  const candidates = force ? open : open.filter(event => event.seq < inFlight.seq);
  const unanswered = new Set<string>();
  let tokens = 0;
  let length = 0;
  for (const [i, event] of candidates.entries()) {
    tokens += estimateTokens(`${formatEvent(event)}\n\n`);
    noteCalls(unanswered, event);
    if (unanswered.size > 0) continue;
    if (tokens > inputCap && length > 0) break;
    length = i + 1;
    if (tokens > inputCap) break;
  }
  return candidates.slice(0, length);
}

/** The events as a summariser reads them, each under its id. */
export function formatRange(events: StoredEvent[]): string {
  return events.map(formatEvent).join('\n\n');
}

const STOPPED = '  [用户后来停止或收回了这条要求，不再是待办]';

function formatEvent(event: StoredEvent): string {
  const calls = event.type === 'assistant/message' ? (event.toolCalls ?? []) : [];
  return [
    `[${event.eventId}] ${event.role ?? event.type} seq=${event.seq}`,
    // The user may have answered to what a record tells.
    ...(event.type === 'user/message' && event.beside ? [event.beside, ''] : []),
    event.content ?? '',
    ...(event.type === 'user/message' && event.ending?.type === 'stopped' ? [STOPPED] : []),
    ...calls.map(call => `  [调用工具] ${call.name}(${call.arguments})`),
  ].join('\n');
}

function callsTools(event: StoredEvent): boolean {
  return event.type === 'assistant/message' && Boolean(event.toolCalls?.length);
}

/** Keeps the calls that wait for their results. Nobody waits any more once the user or the model speaks again. */
function noteCalls(unanswered: Set<string>, event: StoredEvent): void {
  if (event.type === 'tool/result') unanswered.delete(event.toolCallId);
  if (event.type === 'user/message' || event.type === 'assistant/message') unanswered.clear();
  if (event.type === 'assistant/message') for (const call of event.toolCalls ?? []) unanswered.add(call.id);
}
