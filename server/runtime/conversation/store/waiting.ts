import { queryAll, queryGet, queryRun, runTransaction } from '../../../models/db.ts';
import type { NewSessionEvent } from '../../session/types.ts';
import { insertEvent } from './events.ts';
import { takeSeq } from './state.ts';

/** Events that wait have numbers below zero, in their order: they are kept, but nobody reads them yet. */
const FIRST_WAITING = -(2 ** 40);

/** Keeps a message whose turn has not come: what is said until then belongs before it. */
export function appendWaiting(agentId: string, event: NewSessionEvent): void {
  runTransaction(() => {
    const { seq } = queryGet<{ seq: number }>(
      'SELECT COALESCE(MAX(seq) + 1, ?) AS seq FROM runtime_context_events WHERE agent_id = ? AND seq < 0',
      [FIRST_WAITING, agentId],
    )!;
    insertEvent(agentId, event, seq);
  });
}

/** Gives a message that has waited its place in the conversation, behind those that came before it. */
export function enterWaiting(agentId: string, eventId: string): void {
  runTransaction(() => {
    const waiting = queryAll<{ event_id: string }>(
      `SELECT event_id FROM runtime_context_events WHERE agent_id = ? AND seq < 0
        AND seq <= (SELECT seq FROM runtime_context_events WHERE event_id = ?) ORDER BY seq`,
      [agentId, eventId],
    );
    for (const { event_id } of waiting) {
      queryRun('UPDATE runtime_context_events SET seq = ? WHERE event_id = ?', [takeSeq(agentId), event_id]);
    }
  });
}

/** The messages that wait, in their order. */
export function listWaiting(): { agentId: string; eventId: string }[] {
  return queryAll(
    `SELECT agent_id AS agentId, event_id AS eventId FROM runtime_context_events WHERE seq < 0
      ORDER BY agent_id, seq`,
  );
}
