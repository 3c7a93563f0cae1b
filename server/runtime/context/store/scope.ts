import { queryAll } from '../../../models/db.ts';
import type { ContextScope } from '../../types.ts';

/** Later than every time there is. */
const NEVER = '~';

/**
 * ISO 8601 in UTC with milliseconds, so that texts sort like the times they name; null when unreadable.
 * The database's own defaults name no zone and mean UTC.
 */
export function toStoredTime(value: string | null | undefined): string | null {
  if (!value) return null;
  const time = new Date(value.includes('T') ? value : `${value}Z`);
  return Number.isNaN(time.getTime()) ? null : time.toISOString();
}

/** The condition that picks the events `e` that a scope can see, and its values. */
export function visibleEvents({ agentId, resetAt }: ContextScope): { condition: string; values: string[] } {
  if (!resetAt) return { condition: 'e.agent_id = ?', values: [agentId] };
  return {
    condition: 'e.agent_id = ? AND e.timestamp > ?',
    values: [agentId, toStoredTime(resetAt) ?? NEVER],
  };
}

/** Tells of each of these events whether the scope can see it. */
export function visibilityOf(scope: ContextScope, eventIds: string[]): (eventId: string) => boolean {
  if (eventIds.length === 0) return () => false;
  const { condition, values } = visibleEvents(scope);
  const rows = queryAll<{ event_id: string }>(
    `SELECT e.event_id FROM json_each(?) cited CROSS JOIN runtime_context_events e ON e.event_id = cited.value
      WHERE ${condition}`,
    [JSON.stringify(eventIds), ...values],
  );
  const visible = new Set(rows.map(row => row.event_id));
  return eventId => visible.has(eventId);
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
