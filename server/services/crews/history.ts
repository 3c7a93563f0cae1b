import { listCrewMessages } from '../../models/messageLog.ts';
import { memberName } from '../../runtime/crew/index.ts';
import type { NewSessionEvent, RuntimeContext, SessionEvent } from '../../runtime/session/types.ts';
import type { MessageRow } from '../../shared/records/chat.ts';
import { nameUploads } from '../turns/index.ts';

const NEWEST_ROWS = 30;

/** Fills a crew's session with the discussion so far and the user's new words, which nobody has stored yet. */
export function openDiscussion(ctx: RuntimeContext, crewId: string, userInput: string): void {
  const rows = listCrewMessages(crewId, NEWEST_ROWS).reverse();
  const unstored = unstoredWords(ctx.sessions.events(crewId).at(-1), rows);
  ctx.sessions.reset(crewId);
  for (const event of [...rows.flatMap(toEvent), ...unstored]) ctx.sessions.append(crewId, event);
  ctx.sessions.append(crewId, { type: 'user/message', content: userInput });
}

/** What the user and the members said; notices and the results of tasks are no part of a discussion. */
function toEvent({ type, from_agent: from, content }: MessageRow): NewSessionEvent[] {
  const text = content ?? '';
  if (from === 'dashboard') return [{ type: 'user/message', content: nameUploads(text) }];
  if (type !== 'crew_step_completed' || !from || from === 'system') return [];
  return [{ type: 'assistant/message', content: text, agentId: from, agentName: memberName(from) }];
}

/**
 * The page stores the user's words once the crew has taken them. When the user goes on at once, the run that
 * took them may be over before they are there; then they are known from its session only.
 */
function unstoredWords(last: SessionEvent | undefined, rows: MessageRow[]): NewSessionEvent[] {
  if (last?.type !== 'user/message') return [];
  const isStored = rows.some(row => row.from_agent === 'dashboard' && row.timestamp >= last.timestamp);
  return isStored ? [] : [{ type: 'user/message', content: last.content, timestamp: last.timestamp }];
}
