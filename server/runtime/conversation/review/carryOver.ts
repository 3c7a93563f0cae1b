import type { SessionEvent } from '../../session/types.ts';
import { latestUserEvent, storedEvents } from '../segment/range.ts';
import { completeReview, getSnapshot } from '../store/index.ts';
import type { ConversationScope } from '../types.ts';

const MAX_GOAL_LENGTH = 1000;

/**
 * Ends a review that its model could not: what the last one found still stands, and the user's newest message
 * is the goal. Without this, a chat with a model that never submits anything acceptable could not go on.
 */
export function carryOver(scope: ConversationScope, events: SessionEvent[]): void {
  const { activeSegment, recovery, tasks } = getSnapshot(scope);
  const latestUser = latestUserEvent(storedEvents(events));
  const goal = latestUser
    ? { text: (latestUser.content ?? '').slice(0, MAX_GOAL_LENGTH), eventId: latestUser.eventId }
    : recovery?.goal;
  if (!activeSegment || !goal) return;
  completeReview(scope, {
    goal,
    constraints: recovery?.constraints ?? [],
    verifiedDone: recovery?.verifiedDone ?? [],
    unfinished: recovery?.unfinished ?? [],
    nextStep: '按用户最新的消息继续；需要更早的信息时先用 search_conversation 查找。',
    uncertainties: ['最近一次回顾没有完成，以上内容沿用更早的结果，可能已经过时。'],
    tasks,
    durable: [],
    reviewedSegmentId: activeSegment.segmentId,
    reviewedAt: new Date().toISOString(),
  });
}
