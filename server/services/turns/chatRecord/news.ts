import { lastWordsBefore, listChatNews } from '../../../models/chatNews.ts';
import { timeOf } from '../../../models/messageParts.ts';
import { listLatestWishes, type Wish } from '../../../runtime/conversation/index.ts';
import type { ConversationScope } from '../../../runtime/conversation/types.ts';
import type { MessageRow } from '../../../shared/records/chat.ts';
import { readStoredTime } from '../../../shared/rules/localTime.ts';
import { CHAT_NOTE } from '../../../shared/rules/messages/chatMessage.ts';

const LONG_AGO = '1970-01-01';

/** What an agent has not been told yet. */
export interface News {
  rows: MessageRow[];
  /** What became of the user's last messages. */
  wishes: Wish[];
  /** Their tasks. */
  known: Set<string>;
  /** What came before that is forgotten. */
  clearedAt: number;
}

/** What has come into a chat since the agent last had a turn for the user, before a message if one is named. */
export function findNews({ agentId, resetAt }: ConversationScope, messageId = ''): News {
  const wishes = listLatestWishes(agentId, messageId);
  const [last] = wishes;
  const unread = wishes.filter(({ chatRow, ending }) => chatRow === null && ending);
  // The clock may have been set back since.
  const isPast = last && last.timestamp < new Date().toISOString();
  const place =
    last && last.chatRow !== null
      ? { row: last.chatRow, time: isPast ? last.timestamp : LONG_AGO }
      : lastWordsBefore(
          agentId,
          messageId,
          unread.map(({ eventId }) => eventId),
        );
  const rows = listChatNews(agentId, place ?? { row: 0, time: LONG_AGO });
  const clearedAt = Math.max(readStoredTime(resetAt)?.getTime() ?? 0, ...rows.filter(isClearing).map(timeOf));
  const isLater = (one: { timestamp: string }) => timeOf(one) > clearedAt;
  return {
    rows: rows.filter(isLater),
    wishes: wishes.filter(isLater),
    known: new Set(wishes.flatMap(({ taskId }) => taskId ?? [])),
    clearedAt,
  };
}

const isClearing = ({ type, content }: MessageRow): boolean =>
  type === CHAT_NOTE && content?.includes('"context-cleared"') === true;

/** What the user no longer wants. */
export const stoppedOf = (wishes: Wish[]): string[] =>
  wishes.filter(({ ending }) => ending?.type === 'stopped').map(({ text }) => text);
