import { isRecord } from '../../shared/isRecord.ts';
import type { EventConfig, Hook } from '../../shared/records/hooks.ts';
import { isSameAgent } from '../../shared/rules/agentId.ts';
import { isAboutRows } from './news.ts';

/** Whether a live event is one that the trigger waits for. Values are compared as text. */
export function matches({ agentId, config }: Hook, event: string, data: unknown): boolean {
  const { filters = {}, fieldFilters = {} } = config as EventConfig;
  const payload = isRecord(data) ? data : {};
  const hasAll = Object.entries(filters).every(([key, value]) => String(payload[key]) === String(value));
  const { fieldValues, previousFieldValues, actor } = payload;
  return (
    hasAll &&
    Object.entries(fieldFilters).every(([id, value]) =>
      hasBecome(fieldValues, previousFieldValues, id, value),
    ) &&
    // An agent that works on its table would wake itself.
    !(isAboutRows(event) && isOwnWrite(actor, agentId)) &&
    !isEcho(event, payload)
  );
}

/** Whether a write has brought a field to a value; one that leaves it there has not. */
function hasBecome(values: unknown, previous: unknown, fieldId: string, expected: unknown): boolean {
  if (!isRecord(values) || !(fieldId in values)) return false;
  const value = String(values[fieldId]);
  const isNew = !isRecord(previous) || !(fieldId in previous) || String(previous[fieldId]) !== value;
  return value === String(expected) && isNew;
}

/**
 * What was told already, or comes by itself: the team's word on a row that was written here, and an automatic reply, which
 * might answer whatever the agent writes.
 */
function isEcho(event: string, { rowId, scope, seq, isOwn, isAutoReply }: Record<string, unknown>): boolean {
  if (event === 'mail_message_received') return isAutoReply === true;
  return event === 'twin_table_changed' && Boolean(rowId) && !scope && (!seq || isOwn === true);
}

const isOwnWrite = (actor: unknown, agentId: string): boolean =>
  typeof actor === 'string' && actor.startsWith('agent:') && isSameAgent(actor, agentId);
