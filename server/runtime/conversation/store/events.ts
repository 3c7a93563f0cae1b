import { randomUUID } from 'node:crypto';
import { queryAll, queryGet, queryRun, runTransaction } from '../../../models/db.ts';
import type { NewSessionEvent, SessionEvent, UserMessage } from '../../session/types.ts';
import type { ConversationScope } from '../types.ts';
import type { StoredEvent } from './records.ts';
import { toStoredTime, visibleEvents } from './scope.ts';
import { takeSeq } from './state.ts';

export interface EventRow {
  event_id: string;
  agent_id: string;
  seq: number;
  event_type: SessionEvent['type'];
  role: string;
  content: string | null;
  raw_content: string | null;
  payload_json: string;
  fidelity: string;
  timestamp: string;
}

const ROLES = {
  'user/message': 'user',
  'assistant/message': 'assistant',
  'tool/result': 'tool',
  'system/message': 'system',
};

/** Stores an event for good. One whose id is known already is answered as it was stored. */
export function append(agentId: string, event: NewSessionEvent): StoredEvent {
  return runTransaction(() => {
    const known =
      event.eventId &&
      queryGet<EventRow>('SELECT * FROM runtime_context_events WHERE event_id = ?', [event.eventId]);
    if (!known) return insertEvent(agentId, event);
    if (known.agent_id !== agentId) throw new Error('EVENT_ID_BELONGS_TO_ANOTHER_AGENT');
    const stored = toEvent(known);
    return event.type === 'user/message' ? beginTurn(stored, event) : stored;
  });
}

/** A message is kept when it comes; what belongs beside it is known when its turn begins, and stays as it is then. */
function beginTurn(stored: StoredEvent, { beside, chatRow, taskId }: UserMessage): StoredEvent {
  if (!beside || stored.type !== 'user/message' || stored.beside) return stored;
  const known = { beside, chatRow, taskId };
  addToPayload(stored.eventId, known);
  return { ...stored, ...known };
}

export function addToPayload(eventId: string, fields: object): void {
  queryRun(
    'UPDATE runtime_context_events SET payload_json = JSON_PATCH(payload_json, ?) WHERE event_id = ?',
    [JSON.stringify(fields), eventId],
  );
}

/** Needs an open transaction, and an id that is not taken. */
export function insertEvent(agentId: string, event: NewSessionEvent, place = takeSeq(agentId)): StoredEvent {
  const stored = {
    ...event,
    eventId: event.eventId ?? randomUUID(),
    seq: place,
    role: ROLES[event.type],
    fidelity: event.fidelity ?? 'raw',
    timestamp: toStoredTime(event.timestamp) ?? new Date().toISOString(),
  };
  const { eventId, seq, type, role, content, fidelity, timestamp, ...rest } = stored;
  const { rawContent, ...payload } = rest as typeof rest & { rawContent?: string };
  queryRun(
    `INSERT INTO runtime_context_events (event_id, agent_id, seq, event_type, role, content, raw_content,
      payload_json, fidelity, timestamp) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    [eventId, agentId, seq, type, role, content, rawContent, toPayload(payload), fidelity, timestamp],
  );
  return stored;
}

/**
 * People also go back to an earlier release for a while. That hands all `images` to the model as they are, which refuses
 * every request with a file among them, and leaves alone what has another name.
 */
function toPayload(fields: object): string {
  const { images, ...payload }: Pick<UserMessage, 'images'> = fields;
  const areFiles = images?.some(picture => typeof picture !== 'string');
  return JSON.stringify({ ...payload, [areFiles ? 'pictures' : 'images']: images });
}

export function listEvents(scope: ConversationScope, afterSeq = 0): StoredEvent[] {
  const { condition, values } = visibleEvents(scope);
  return queryAll<EventRow>(
    `SELECT * FROM runtime_context_events e WHERE ${condition} AND e.seq > ? ORDER BY e.seq`,
    [...values, afterSeq],
  ).map(toEvent);
}

/** The agent's last answer up to there, and what the user had said since. */
export function listLastWords(scope: ConversationScope, upTo: number): StoredEvent[] {
  const { condition, values } = visibleEvents(scope);
  const last = (what: string) =>
    queryAll<EventRow>(
      `SELECT * FROM runtime_context_events e WHERE ${condition} AND e.seq <= ? AND ${what}
        ORDER BY e.seq DESC LIMIT 1`,
      [...values, upTo],
    );
  const answer = last(
    `e.event_type = 'assistant/message' AND e.content <> '' AND e.payload_json ->> '$.toolCalls' IS NULL`,
  );
  const words = last(`e.event_type = 'user/message'`);
  return [...answer, ...words.filter(({ seq }) => seq > (answer[0]?.seq ?? 0))].map(toEvent);
}

export function getEvent(scope: ConversationScope, eventId: string): StoredEvent | null {
  const { condition, values } = visibleEvents(scope);
  const row = queryGet<EventRow>(
    `SELECT * FROM runtime_context_events e WHERE e.event_id = ? AND ${condition}`,
    [eventId, ...values],
  );
  return row && toEvent(row);
}

export function toEvent(row: EventRow): StoredEvent {
  const { pictures, ...payload } = parseJson<{ pictures?: UserMessage['images'] }>(row.payload_json, {});
  return {
    ...payload,
    ...(pictures && { images: pictures }),
    eventId: row.event_id,
    seq: row.seq,
    type: row.event_type,
    role: row.role,
    content: row.content,
    ...(row.raw_content !== null && { rawContent: row.raw_content }),
    fidelity: row.fidelity,
    timestamp: row.timestamp,
  } as StoredEvent;
}

/** What can't be read counts as not there: the columns beside it still hold. */
export function parseJson<T>(text: string | null, fallback: T): T {
  try {
    return (JSON.parse(text ?? '') as T | null) ?? fallback;
  } catch {
    return fallback;
  }
}
