import { queryGet } from '../../../models/db.ts';
import type { WishEnding } from '../../session/types.ts';
import { addToPayload, parseJson } from './events.ts';

/** A message of the user, and what became of it. */
export interface Wish {
  eventId: string;
  seq: number;
  text: string;
  timestamp: string;
  /** These two are missing when its turn has not begun, or did so long ago. */
  chatRow: number | null;
  taskId: string | null;
  ending: WishEnding | null;
}

/** Keeps why a message of the user has no whole answer. */
export function noteEnding(eventId: string, ending: WishEnding): void {
  addToPayload(eventId, { ending });
}

/**
 * The user's messages before this one, back to the newest whose turn the model has begun: what became of them is news to
 * it. Oldest first.
 */
export function listLatestWishes(agentId: string, eventId: string): Wish[] {
  const wishes: Wish[] = [];
  let before = Number.MAX_SAFE_INTEGER;
  for (;;) {
    const wish = newestWish(agentId, eventId, before);
    if (!wish) return wishes;
    wishes.unshift(wish);
    if (wish.chatRow !== null || !wish.ending) return wishes;
    before = wish.seq;
  }
}

/** The pictures that a message brings stay where they are. */
function newestWish(agentId: string, exceptId: string, before: number): Wish | null {
  const row = queryGet<Omit<Wish, 'ending'> & { ending: string | null }>(
    `SELECT event_id AS eventId, seq, SUBSTR(content, 1, 500) AS text, timestamp,
        payload ->> '$.chatRow' AS chatRow, payload ->> '$.taskId' AS taskId, payload -> '$.ending' AS ending
      FROM (SELECT *, IIF(json_valid(payload_json), payload_json, '{}') AS payload FROM runtime_context_events
        WHERE agent_id = ? AND seq > 0 AND seq < ? AND event_type = 'user/message' AND fidelity = 'raw'
          AND event_id <> ? ORDER BY seq DESC LIMIT 1)`,
    [agentId, before, exceptId],
  );
  return row && { ...row, ending: parseJson<WishEnding | null>(row.ending, null) };
}
