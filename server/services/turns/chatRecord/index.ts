import { newestRow } from '../../../models/chatNews.ts';
import { detailsOf, segmentsOf, stepsOf, timeOf } from '../../../models/messageParts.ts';
import type { Wish } from '../../../runtime/conversation/index.ts';
import type { ConversationScope } from '../../../runtime/conversation/types.ts';
import type { HistoryItem } from '../../../shared/records/chat.ts';
import { readEntries } from './entries.ts';
import { findNews, stoppedOf } from './news.ts';
import { messagesIn, readTurns, type StoredTurn } from './rows.ts';
import { type Entry, inQuotes, writeRecord } from './write.ts';

/** The share of the model's window that a record may take. */
const SHARE = 1 / 20;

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
  scope: ConversationScope,
  { messageId, contextLimit, isToCome }: Question,
): { text: string | null; chatRow: number } {
  const { agentId } = scope;
  const { rows, wishes, known, clearedAt } = findNews(scope, messageId);
  const entries = [...readEntries(rows, { agentId, known, isToCome }), ...wishes.flatMap(readEnding)];
  const since = entries.filter(({ at }) => at > clearedAt);
  const text = writeRecord(since, stoppedOf(wishes), Math.floor(contextLimit * SHARE));
  return { text, chatRow: newestRow() };
}

const FAULTS = {
  error: 'failed',
  'cut-off': 'was cut off, as the program ended',
  length: 'broke off, as the model had no room left to go on',
  filtered: 'was held back by the vendor of the model',
  empty: 'never came: the model said nothing',
};

/** Why the user has no whole answer from the agent, where they haven't wanted that. */
function readEnding({ text, ending, chatRow }: Wish): Entry | [] {
  if (!ending || ending.type === 'stopped') return [];
  const { type, at, reason, said } = ending;
  const isBegun = chatRow !== null || ending.isBegun || type !== 'cut-off';
  const head = isBegun
    ? `Your answer to ${inQuotes(text)} ${FAULTS[type]}`
    : `The program ended before you could answer ${inQuotes(text)}`;
  return { at: timeOf({ timestamp: at }), head, text: [said, reason].filter(Boolean).join('\n') };
}

/**
 * The turns in which an agent and another one have written to each other since the user last wrote, as the agent had them;
 * and what it is to know of the user's wishes.
 */
export function exchangeWith(
  other: string,
  scope: ConversationScope,
  contextLimit: number,
): { history: HistoryItem[]; stops: string | null } {
  const { rows, wishes, known } = findNews(scope);
  const isBetween = ({ reply, opener }: StoredTurn) =>
    (opener?.type === 'agent_msg' && opener.from_agent === other) ||
    messagesIn(reply).some(({ to }) => to === other);
  const turns = readTurns(scope.agentId, rows, known).filter(isBetween);
  const budget = Math.floor(contextLimit * SHARE);
  const stops = writeRecord([], stoppedOf(wishes), budget, 'What has come now');
  return { history: turns.flatMap(toHistory), stops };
}

function toHistory({ reply, opener }: StoredTurn): HistoryItem[] {
  const { end, jobTitle = '' } = detailsOf(reply);
  return [
    { role: 'user', content: opener?.content ?? `[A step of the job ${inQuotes(jobTitle)}]` },
    {
      role: 'assistant',
      // A failed turn has the reason for its text.
      content: end === 'error' ? '' : (reply.content ?? ''),
      steps: stepsOf(reply),
      segments: segmentsOf(reply),
      thinking: reply.thinking,
    },
  ];
}
