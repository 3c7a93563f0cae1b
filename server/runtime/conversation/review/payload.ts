import type { SessionEvent } from '../../session/types.ts';
import { cutTexts, fittingJson } from '../../window/cut.ts';
import { estimateTokens } from '../../window/tokens.ts';
import { historyDirectory, newestDurable, newestTasks, withoutLists } from '../segment/activeView.ts';
import { latestUserEvent, openToolExchange, storedEvents } from '../segment/range.ts';
import { DEFAULT_LIMIT_CHARS, getSnapshot, type StoredEvent, withoutBulk } from '../store/index.ts';
import type { ConversationScope } from '../types.ts';

/** With the largest result of a read, which takes another 35 %, a request still leaves room for the answer. */
const PAYLOAD_SHARE = 0.25;

/** What a review starts from: where things stood, and the events that no summary covers. */
export function buildReviewPayload(
  scope: ConversationScope,
  events: SessionEvent[],
  contextLimit: number,
): string {
  const snapshot = getSnapshot(scope);
  const { activeSegment } = snapshot;
  const stored = storedEvents(events);
  const latestUser = latestUserEvent(stored);
  const durable = newestDurable(snapshot, contextLimit);
  const state = {
    currentSegment: activeSegment,
    historyDirectory: historyDirectory(scope, contextLimit),
    previousRecovery: withoutLists(snapshot),
    tasks: newestTasks(snapshot, contextLimit),
    durable,
    latestUser: latestUser ? readable(latestUser) : null,
    openToolExchange: openToolExchange(stored).map(readable),
  };
  const budget = Math.floor(contextLimit * PAYLOAD_SHARE) + estimateTokens(JSON.stringify(durable));
  // After a change to a smaller model the open part may hold more events than fit, however short they are cut.
  let range = stored.filter(event => event.seq > (activeSegment?.endSeq ?? 0)).map(readable);
  while (true) {
    const json = fittingJson({ ...state, uncompressedActiveRange: range }, budget);
    if (range.length === 0 || estimateTokens(json) <= budget) return json;
    range = range.slice(Math.ceil(range.length / 2));
  }
}

function readable(event: StoredEvent): object {
  return cutTexts(withoutBulk(event), DEFAULT_LIMIT_CHARS);
}
