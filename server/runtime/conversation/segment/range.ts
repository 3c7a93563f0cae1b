import { picturesNamedIn } from '../../session/pictures.ts';
import type { SessionEvent } from '../../session/types.ts';
import { inPieces, keepEnds } from '../../window/cut.ts';
import { estimateTokens, eventTokens } from '../../window/tokens.ts';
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

/** Less than this share of what a model can read at once isn't worth a summary. */
const WORTH_SHARE = 0.5;

/**
 * The oldest events that no summary covers, as many as a model can read at once. It never parts tool calls from their
 * results. What is too large is taken alone, or with the little that lies before it. Empty when there is nothing to take.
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
  let formatted = 0;
  let tokens = 0;
  let range = { length: 0, tokens: 0 };
  for (const [i, event] of candidates.entries()) {
    formatted += estimateTokens(`${formatEvent(event)}\n\n`);
    tokens += eventTokens(event);
    noteCalls(unanswered, event);
    if (unanswered.size > 0) continue;
    if (formatted > inputCap && range.tokens >= inputCap * WORTH_SHARE) break;
    range = { length: i + 1, tokens };
  }
  return candidates.slice(0, range.length);
}

/**
 * The events as a summariser reads them, each under its id, in as many parts as it takes to read them whole. Only the
 * results of tools are cut then: they can be read again.
 */
export function formatRange(events: StoredEvent[], partTokens: number): string[] {
  const whole = events.map(formatEvent).join('\n\n');
  // Each event is rounded down where the range is selected.
  if (estimateTokens(whole) <= partTokens + events.length) return [whole];

  const results = events.filter(({ type }) => type === 'tool/result').length;
  const resultTokens = Math.floor((partTokens * RESULTS_SHARE) / results);
  const parts: string[] = [];
  for (const event of events) {
    const heading = headingOf(event);
    const text = event.type === 'tool/result' ? keepEnds(textOf(event), resultTokens) : textOf(event);
    for (const piece of inPieces(text, partTokens - estimateTokens(heading) - 1)) {
      const block = `${heading}\n${piece}`;
      const longer = [...parts.slice(-1), block].join('\n\n');
      if (estimateTokens(longer) <= partTokens) parts.splice(-1, 1, longer);
      else parts.push(block);
    }
  }
  return parts;
}

/** The results of tools take at most this share of a part when their exchange needs several. */
const RESULTS_SHARE = 0.5;
const STOPPED = '  [用户后来停止或收回了这条要求，不再是待办]';

const formatEvent = (event: StoredEvent): string => `${headingOf(event)}\n${textOf(event)}`;

const headingOf = (event: StoredEvent): string =>
  `[${event.eventId}] ${event.role ?? event.type} seq=${event.seq}`;

function textOf(event: StoredEvent): string {
  const calls = event.type === 'assistant/message' ? (event.toolCalls ?? []) : [];
  return [
    // The user may have answered to what a record tells.
    ...(event.type === 'user/message' && event.beside ? [event.beside, ''] : []),
    event.content ?? '',
    ...(event.type === 'user/message' ? picturesNamedIn(event) : []),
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
