/*
 * Turns an unknown value sent by a page into history items, leaving out what has the wrong shape
 * instead of refusing the whole. readItem and readSegment answer with an array of one or none, so
 * flatMap converts and filters in one pass. Items and segments are built anew member by member, so
 * extra members that a page adds to them don't get through.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import type { HistoryItem, TurnSegment } from '../../../shared/records/chat.ts';

const MAX_ITEMS = 50;

/** What a page says was said before, as far as a turn can start from it. */
export function readHistory(history: unknown): HistoryItem[] {
  const items = Array.isArray(history) ? history.flatMap(readItem) : [];
  // Cut after filtering, so unusable items take up no places: of 60 items with 5 unusable, the
  // last 50 of the remaining 55 stay, in their order.
  return items.slice(-MAX_ITEMS);
}

function readItem(item: unknown): HistoryItem[] {
  if (!isRecord(item) || typeof item.content !== 'string') return [];
  const { role, content, steps, thinking, segments } = item;
  if (role !== 'user' && role !== 'assistant') return [];
  return [
    {
      role,
      content,
      ...(Array.isArray(steps) && { steps }),
      ...(Boolean(thinking) && { thinking: String(thinking) }),
      ...(Array.isArray(segments) && { segments: segments.flatMap(readSegment) }),
    },
  ];
}

function readSegment(segment: unknown): TurnSegment[] {
  const kept = isRecord(segment) ? keptMembers(segment) : null;
  // A page that keeps no more of a segment needn't send more.
  return kept ? [kept as unknown as TurnSegment] : [];
}

/**
 * The type decides which members stay. Null drops the segment, as for a text without a string in
 * `text` or a tool without a string in `name`.
 */
function keptMembers(segment: Record<string, unknown>): object | null {
  const { type, text, name, kind } = segment;
  const pending = Boolean(segment.pending);
  if (type === 'text' || type === 'reasoning') {
    return typeof text === 'string' ? { type, text, stale: Boolean(segment.stale) } : null;
  }
  if (type === 'tool') {
    const { params, result } = segment;
    return typeof name === 'string' ? { type, name, params, result, pending } : null;
  }
  if (type !== 'notification' || (kind !== 'budget_exhausted' && kind !== 'budget_renewed')) return null;
  const { id, content, steps, windowSize, continuation } = segment;
  return {
    type,
    id: textOf(id),
    kind,
    text: textOf(text),
    content: textOf(content),
    pending,
    steps: steps ?? null,
    windowSize: windowSize ?? null,
    ...(isRecord(continuation) && {
      continuation: { lastCallHash: continuation.lastCallHash, repeatCount: continuation.repeatCount },
    }),
  };
}

/**
 * Only null and undefined become empty text; 0 becomes '0' and false becomes 'false'.
 */
const textOf = (value: unknown): string => String(value ?? '');
