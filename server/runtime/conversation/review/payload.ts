import type { SessionEvent } from '../../session/types.ts';
import { cutTexts, fittingRecord } from '../../window/cut.ts';
import { estimateTokens } from '../../window/tokens.ts';
import { latestUserEvent, openToolExchange, storedEvents } from '../segment/range.ts';
import { workingView } from '../segment/workingView.ts';
import { DEFAULT_LIMIT_CHARS, type StoredEvent, withoutBulk } from '../store/index.ts';
import type { ConversationScope } from '../types.ts';

/**
 * With the texts that have a share of their own, and the largest result of a read, which takes another 35 %, a request still
 * leaves room for the answer: all of this is counted too high.
 */
const PAYLOAD_SHARE = 0.25;

/** What a review starts from: where things stood, and the events that no summary covers. */
export function buildReviewPayload(
  scope: ConversationScope,
  events: SessionEvent[],
  contextLimit: number,
): string {
  const { durable, currentSegment, recovery, historyDirectory, tasks } = workingView(scope, contextLimit);
  const stored = storedEvents(events);
  const latestUser = latestUserEvent(stored);
  const state = {
    historyDirectory,
    previousRecovery: recovery,
    tasks,
    latestUser: latestUser ? readable(latestUser) : null,
    openToolExchange: openToolExchange(stored).map(readable),
  };
  const budget = Math.floor(contextLimit * PAYLOAD_SHARE);
  // After a change to a smaller model the open part may hold more events than fit, however short they are cut.
  let range = stored.filter(event => event.seq > (currentSegment?.endSeq ?? 0)).map(readable);
  while (true) {
    const fitted = fittingRecord({ ...state, uncompressedActiveRange: range }, budget);
    if (range.length === 0 || estimateTokens(JSON.stringify(fitted)) <= budget)
      return JSON.stringify({ currentSegment, durable, ...fitted });
    range = range.slice(Math.ceil(range.length / 2));
  }
}

function readable(event: StoredEvent): object {
  return cutTexts(withoutBulk(event), DEFAULT_LIMIT_CHARS);
}
