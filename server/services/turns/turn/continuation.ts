import { findLatestSegments } from '../../../models/messageLog.ts';
import type { ConversationScope } from '../../../runtime/conversation/types.ts';
import type { HistoryItem, LoopGuard, TurnSegment } from '../../../shared/records/chat.ts';

const MAX_REPEATS = 5;

/**
 * When the user only says "go on" after a turn that had used up its tool budget, the next turn takes over how
 * often the last tool call had been repeated, so that going on doesn't restart a loop.
 */
export function continuationLoopGuard(
  history: readonly HistoryItem[],
  content: string,
  scope: ConversationScope | null,
): LoopGuard | null {
  if (!/^(继续|continue)\s*[。！!．.]*$/i.test(content.trim())) return null;
  const notice = previousTimeline(history, content, scope)?.find(
    segment =>
      segment?.type === 'notification' &&
      segment.kind === 'budget_exhausted' &&
      !segment.pending &&
      segment.continuation,
  );
  const continuation = notice?.type === 'notification' ? notice.continuation : undefined;
  if (!continuation || !Number.isInteger(continuation.repeatCount)) return null;
  const { lastCallHash, repeatCount } = continuation;
  return {
    lastCallHash: typeof lastCallHash === 'string' ? lastCallHash : null,
    repeatCount: Math.min(Math.max(repeatCount, 0), MAX_REPEATS),
  };
}

function previousTimeline(
  history: readonly HistoryItem[],
  content: string,
  scope: ConversationScope | null,
): TurnSegment[] | null {
  // The caller's history may already end with the new message itself.
  const last = history.at(-1);
  const previous = last?.role === 'user' && last.content === content ? history.at(-2) : last;
  if (previous) {
    return previous.role === 'assistant' && Array.isArray(previous.segments) ? previous.segments : null;
  }
  return history.length === 0 && scope ? storedTimeline(scope) : null;
}

function storedTimeline({ agentId, resetAt }: ConversationScope): TurnSegment[] | null {
  try {
    const segments: unknown = JSON.parse(findLatestSegments(agentId, resetAt ?? null) ?? 'null');
    return Array.isArray(segments) ? segments : null;
  } catch {
    return null;
  }
}
