import { queryAll } from '../../../models/db.ts';
import { picturesNamedIn } from '../../session/pictures.ts';
import type { UserMessage } from '../../session/types.ts';
import { cutTexts, fitting } from '../../window/cut.ts';
import { estimateTokens } from '../../window/tokens.ts';
import type { ConversationScope } from '../types.ts';
import { wholeNumber } from './arguments.ts';
import { type EventRow, getEvent, toEvent } from './events.ts';
import type { ContextSegment, StoredEvent } from './records.ts';
import { visibleEvents } from './scope.ts';
import { getSegment } from './segments.ts';

export const DEFAULT_LIMIT_CHARS = 20_000;
const MIN_LIMIT_CHARS = 256;
/** What an answer takes beside its events. */
const FRAME_TOKENS = 50;

export interface ReadArguments {
  eventIds?: unknown;
  segmentId?: unknown;
  afterSeq?: unknown;
  beforeSeq?: unknown;
  limit?: unknown;
  offset?: unknown;
  limitChars?: unknown;
}

/** A piece of a long text, and where the next one starts. */
interface Page {
  content: string;
  offset: number;
  nextOffset: number | null;
  totalChars: number;
}

export type ReadResult =
  | { events: (Record<string, unknown> & { eventId: string })[]; nextCursor: string | null }
  | ({ segment: Omit<ContextSegment, 'summary'> } & Page);

/**
 * Reads the conversation word by word: some events, a range of them, or the summary of a segment. What the budget has no
 * room for is on the next page, unless the reader has asked for longer texts than that.
 */
export function read(
  scope: ConversationScope,
  args: ReadArguments,
  { tokenBudget = Infinity }: { tokenBudget?: number } = {},
): ReadResult {
  let limitChars = wholeNumber(args.limitChars, DEFAULT_LIMIT_CHARS, MIN_LIMIT_CHARS, 100_000);
  while (true) {
    const result = readPage(scope, args, { limitChars, tokenBudget });
    const tokens = estimateTokens(JSON.stringify(result));
    if (tokens <= tokenBudget) return result;
    if (args.limitChars !== undefined || limitChars === MIN_LIMIT_CHARS) {
      const figures = `${tokens}/${tokenBudget} tokens`;
      throw new Error(`READ_RESPONSE_BUDGET_EXCEEDED:${figures}；请减少 limit 或 limitChars 后分页读取`);
    }
    limitChars = Math.max(MIN_LIMIT_CHARS, Math.floor(limitChars / 2));
  }
}

/** How much one answer may hold. */
interface PageSize {
  limitChars: number;
  tokenBudget: number;
}

function readPage(scope: ConversationScope, args: ReadArguments, size: PageSize): ReadResult {
  const { limitChars } = size;
  const offset = wholeNumber(args.offset, 0, 0, Number.MAX_SAFE_INTEGER);
  const page = (text: string): Page => {
    const end = offset + limitChars;
    return {
      content: text.slice(offset, end),
      offset,
      nextOffset: end < text.length ? end : null,
      totalChars: text.length,
    };
  };
  return select(scope, args, page, size);
}

/** An event without what would only fill the window: pictures become their number, and the names of their files. */
export function withoutBulk(event: StoredEvent): Record<string, unknown> & { eventId: string } {
  const {
    rawContent: _,
    images,
    beside: __,
    chatRow: ___,
    taskId: ____,
    ...rest
  } = event as StoredEvent & UserMessage & { rawContent?: string };
  return { ...rest, ...(images && { imageCount: images.length, imageFiles: picturesNamedIn({ images }) }) };
}

function select(
  scope: ConversationScope,
  args: ReadArguments,
  page: (text: string) => Page,
  { limitChars, tokenBudget }: PageSize,
): ReadResult {
  if (args.segmentId) {
    const { summary, ...segment } = getSegment(scope, String(args.segmentId)) ?? { summary: null };
    if (!summary || !('segmentId' in segment)) throw new Error('SEGMENT_NOT_FOUND_OR_FORBIDDEN');
    return { segment, ...page(summary) };
  }
  const ids = args.eventIds;
  if (Array.isArray(ids) ? ids.length > 0 : ids) {
    if (!Array.isArray(ids) || ids.length > 20) throw new Error('INVALID_EVENT_IDS');
    const events = ids.map(id => {
      const event = getEvent(scope, String(id));
      if (!event) throw new Error(`EVENT_NOT_FOUND_OR_FORBIDDEN:${id}`);
      const seen = event.content ?? '';
      const raw = rawText(event);
      const modelContent = raw === seen ? {} : { modelContent: seen.slice(0, limitChars) };
      return { ...cutTexts(withoutBulk(event), limitChars), ...page(raw), ...modelContent };
    });
    return { events, nextCursor: null };
  }
  const limit = wholeNumber(args.limit, 20, 1, 50);
  const found = listRange(scope, Number(args.afterSeq) || 0, Number(args.beforeSeq) || null, limit + 1);
  const shown = found
    .slice(0, limit)
    .map(event => ({ ...cutTexts(withoutBulk(event), limitChars), ...page(rawText(event)) }));
  const events = fitting(shown, tokenBudget - FRAME_TOKENS);
  return {
    events,
    nextCursor: found.length > events.length ? String(found[events.length - 1]?.seq) : null,
  };
}

function listRange(
  scope: ConversationScope,
  afterSeq: number,
  beforeSeq: number | null,
  limit: number,
): StoredEvent[] {
  const { condition, values } = visibleEvents(scope);
  return queryAll<EventRow>(
    `SELECT * FROM runtime_context_events e
      WHERE ${condition} AND e.seq > ? AND e.seq < ? ORDER BY e.seq LIMIT ?`,
    [...values, afterSeq, beforeSeq ?? Number.MAX_SAFE_INTEGER, limit],
  ).map(toEvent);
}

/** The whole text, where the model was shown only a part of it. */
function rawText(event: StoredEvent): string {
  return (event.type === 'tool/result' ? event.rawContent : null) ?? event.content ?? '';
}
