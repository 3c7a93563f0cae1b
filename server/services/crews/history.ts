import { listCrewMessages } from '../../models/messageLog.ts';
import { memberName, NEWS } from '../../runtime/crew/index.ts';
import type { NewSessionEvent, RuntimeContext, SessionEvent } from '../../runtime/session/types.ts';
import type { MessageRow } from '../../shared/records/chat.ts';
import { nameUploads } from '../turns/index.ts';
import { tellNews } from './news.ts';

const NEWEST_ROWS = 30;

/** Fills a crew's session with the discussion so far and the user's new words, which nobody has stored yet. */
export function openDiscussion(ctx: RuntimeContext, crewId: string, userInput: string): void {
  const rows = listCrewMessages(crewId, NEWEST_ROWS).reverse();
  const unstored = unstoredWords(ctx.sessions.events(crewId).findLast(isSaid), rows);
  ctx.sessions.reset(crewId);
  for (const event of [...rows.flatMap(toEvent), ...unstored]) ctx.sessions.append(crewId, event);
  ctx.sessions.append(crewId, { type: 'user/message', content: userInput });
}

/** What the user and the members said, and the news that stand between it. */
function toEvent(row: MessageRow, _: number, rows: MessageRow[]): NewSessionEvent[] {
  const { type, from_agent: from, content } = row;
  const text = content ?? '';
  if (from === 'dashboard') return [{ type: 'user/message', content: nameUploads(text) }];
  if (type === 'crew_step_completed' && from && from !== 'system') {
    return [{ type: 'assistant/message', content: text, agentId: from, agentName: memberName(from) }];
  }
  const news = tellNews(row, rows);
  return news ? [{ type: 'assistant/message', content: news, agentName: NEWS }] : [];
}

const isSaid = (event: SessionEvent) => event.type !== 'assistant/message' || event.agentName !== NEWS;

/**
 * The page stores the user's words once the crew has taken them. When the user goes on at once, the run that
 * took them may be over before they are there; then they are known from its session only.
 */
function unstoredWords(last: SessionEvent | undefined, rows: MessageRow[]): NewSessionEvent[] {
  if (last?.type !== 'user/message') return [];
  const isStored = rows.some(row => row.from_agent === 'dashboard' && row.timestamp >= last.timestamp);
  return isStored ? [] : [{ type: 'user/message', content: last.content, timestamp: last.timestamp }];
}
