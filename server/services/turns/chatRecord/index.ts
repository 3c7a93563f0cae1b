import { lastWordsBefore, listChatNews, newestRow } from '../../../models/chatNews.ts';
import { listLatestWishes, type Wish } from '../../../runtime/conversation/index.ts';
import type { ConversationScope } from '../../../runtime/conversation/types.ts';
import type { MessageRow } from '../../../shared/records/chat.ts';
import { readStoredTime } from '../../../shared/rules/localTime.ts';
import { CHAT_NOTE } from '../../../shared/rules/messages/chatMessage.ts';
import { readEntries } from './entries.ts';
import { type Entry, inQuotes, writeRecord } from './write.ts';

/** The share of the model's window that a record may take. */
const SHARE = 1 / 20;
const LONG_AGO = '1970-01-01';

interface Question {
  messageId: string;
  contextLimit: number;
  /** Whether the turn of a task is still to come. */
  isToCome: (taskId: string) => boolean;
}

/**
 * What stands above a message of the user in their chat with an agent, and isn't in its conversation: they see one chat, and
 * answer to whatever came last. It is told with the first message whose turn begins after it.
 */
export function recordAbove(
  { agentId, resetAt }: ConversationScope,
  { messageId, contextLimit, isToCome }: Question,
): { text: string | null; chatRow: number } {
  const wishes = listLatestWishes(agentId, messageId);
  const [last] = wishes;
  const unread = wishes.filter(({ chatRow, ending }) => chatRow === null && ending);
  const place =
    last && last.chatRow !== null
      ? { row: last.chatRow, time: last.timestamp }
      : lastWordsBefore(
          agentId,
          messageId,
          unread.map(({ eventId }) => eventId),
        );
  const rows = listChatNews(agentId, place ?? { row: 0, time: LONG_AGO });
  const clearedAt = Math.max(
    timeOf(resetAt),
    ...rows.filter(isClearing).map(({ timestamp }) => timeOf(timestamp)),
  );
  const isLater = ({ timestamp }: { timestamp: string }) => timeOf(timestamp) > clearedAt;

  const known = new Set(wishes.flatMap(({ taskId }) => taskId ?? []));
  const open = wishes.filter(isLater);
  const entries = [
    ...readEntries(rows.filter(isLater), { agentId, known, isToCome }).filter(({ at }) => at > clearedAt),
    ...open.flatMap(readEnding),
  ];
  const stopped = open.filter(({ ending }) => ending?.type === 'stopped').map(({ text }) => text);
  const text = writeRecord(entries, stopped, Math.floor(contextLimit * SHARE));
  return { text, chatRow: newestRow() };
}

const timeOf = (text: string | null | undefined): number => readStoredTime(text)?.getTime() ?? 0;

const isClearing = ({ type, content }: MessageRow): boolean =>
  type === CHAT_NOTE && content?.includes('"context-cleared"') === true;

const FAULTS = {
  error: 'failed',
  'cut-off': 'was cut off, as the program ended',
  length: 'broke off, as the model had no room left to go on',
  filtered: 'was held back by the vendor of the model',
  empty: 'never came: the model said nothing',
};

/** Why the user has no whole answer from the agent, where they haven't wanted that. */
function readEnding({ text, ending }: Wish): Entry | [] {
  if (!ending || ending.type === 'stopped') return [];
  const { type, at, reason, said } = ending;
  const head = `Your answer to ${inQuotes(text)} ${FAULTS[type]}`;
  return { at: timeOf(at), head, text: [said, reason].filter(Boolean).join('\n') };
}
