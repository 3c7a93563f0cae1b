import { queryAll } from '../../../models/db.ts';
import { readStoredTime } from '../../../shared/rules/localTime.ts';
import type { ConversationScope } from '../types.ts';

/** Later than every time there is. */
const NEVER = '~';

/** ISO 8601 in UTC with milliseconds, so that texts sort like the times they name; null when unreadable. */
export const toStoredTime = (value: string | null | undefined): string | null =>
  readStoredTime(value)?.toISOString() ?? null;

/** The condition that picks the events `e` that a scope can see, and its values; those that wait have no place yet. */
export function visibleEvents({ agentId, resetAt }: ConversationScope): {
  condition: string;
  values: string[];
} {
  if (!resetAt) return { condition: 'e.agent_id = ? AND e.seq > 0', values: [agentId] };
  return {
    condition: 'e.agent_id = ? AND e.seq > 0 AND e.timestamp > ?',
    values: [agentId, toStoredTime(resetAt) ?? NEVER],
  };
}

/** Tells of each entry of a record whether the scope can see every event that the entry cites. */
export function allVisible(scope: ConversationScope, record: object): (entry: object) => boolean {
  // Events are never deleted, so that only a reset can hide them.
  if (!scope.resetAt) return () => true;
  const { condition, values } = visibleEvents(scope);
  // The cross join makes the database start from the few ids, not from all events of the agent.
  const rows = queryAll<{ event_id: string }>(
    `SELECT e.event_id FROM JSON_EACH(?) cited CROSS JOIN runtime_context_events e ON e.event_id = cited.value
      WHERE ${condition}`,
    [JSON.stringify(citedEventIds(record)), ...values],
  );
  const visible = new Set(rows.map(row => row.event_id));
  return entry => citedEventIds(entry).every(id => visible.has(id));
}

/** Every event that is cited anywhere in a record, at any depth. */
export function citedEventIds(record: unknown): string[] {
  if (typeof record !== 'object' || record === null) return [];
  return Object.entries(record).flatMap(([key, value]) =>
    (key === 'eventId' || key === 'originEventId') && typeof value === 'string'
      ? [value]
      : citedEventIds(value),
  );
}
