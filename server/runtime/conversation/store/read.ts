import { queryAll } from '../../../models/db.ts';
import { cutTexts } from '../../window/cut.ts';
import { estimateTokens } from '../../window/tokens.ts';
import type { ConversationScope } from '../types.ts';
import { wholeNumber } from './arguments.ts';
import { type EventRow, getEvent, toEvent } from './events.ts';
import type { ContextSegment, StoredEvent } from './records.ts';
import { visibleEvents } from './scope.ts';
import { getSegment } from './segments.ts';

export const DEFAULT_LIMIT_CHARS = 20_000;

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

/** Reads the conversation word by word: some events, a range of them, or the summary of a segment. */
export function read(
  scope: ConversationScope,
  args: ReadArguments,
  { tokenBudget }: { tokenBudget?: number } = {},
): ReadResult {
  const limitChars = wholeNumber(args.limitChars, DEFAULT_LIMIT_CHARS, 256, 100_000);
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
  const result = select(scope, args, page, limitChars);

  const tokens = estimateTokens(JSON.stringify(result));
  if (tokenBudget !== undefined && tokens > tokenBudget) {
    const figures = `${tokens}/${tokenBudget} tokens`;
    throw new Error(`READ_RESPONSE_BUDGET_EXCEEDED:${figures}；请减少 limit 或 limitChars 后分页读取`);
  }
  return result;
}

/** An event without what would only fill the window: pictures become their number. */
export function withoutBulk(event: StoredEvent): Record<string, unknown> & { eventId: string } {
  const {
    rawContent: _,
    images,
    ...rest
  } = event as StoredEvent & { rawContent?: string; images?: string[] };
  return { ...rest, ...(images && { imageCount: images.length }) };
}

function select(
  scope: ConversationScope,
  args: ReadArguments,
  page: (text: string) => Page,
  limitChars: number,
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
  const events = found.slice(0, limit);
  return {
    events: events.map(event => ({ ...cutTexts(withoutBulk(event), limitChars), ...page(rawText(event)) })),
    nextCursor: found.length > limit ? String(events.at(-1)?.seq) : null,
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
