import { randomUUID } from 'node:crypto';
import { listClearings } from '../../../models/latestMessages.ts';
import { append } from '../../../runtime/conversation/index.ts';
import type { ConversationScope } from '../../../runtime/conversation/types.ts';
import { trimEventsByTokenBudget } from '../../../runtime/requestGuard/index.ts';
import type { NewSessionEvent, SessionEvent } from '../../../runtime/session/types.ts';
import { atMost } from '../../../shared/atMost.ts';
import { exchangeWith, recordAbove } from '../chatRecord/index.ts';
import { repliesStored } from '../progress.ts';
import { isFromAgent, type TurnMessage } from '../turnMessage.ts';
import { projectHistoryEvents, resultText } from './projectHistory.ts';
import type { MessageTurn } from './runner.ts';
import { listTalk, prepareChat } from './talk.ts';
import { beginTurn, complete, withUserEvent } from './userEvent.ts';

/** What the agent has just said for others is told later if it takes longer to be stored. */
const MAX_WAIT_MS = 1000;

interface Room {
  contextLimit: number;
  historyBudget: number;
}

/** What the agent remembers by itself, and the current message; null where the history comes with that. */
export async function recall(
  turn: MessageTurn,
  scope: ConversationScope | null,
  room: Room,
): Promise<NewSessionEvent[] | null> {
  const { agentId, message } = turn;
  if (!scope && !isFromAgent(message)) return null;
  await atMost(MAX_WAIT_MS, repliesStored(agentId));
  return scope ? recallChat(scope, turn, room) : recallExchange(agentId, message, room);
}

/** The chat with the user, with which the message is stored. */
function recallChat(
  scope: ConversationScope,
  { taskId, message, isToCome }: MessageTurn,
  { contextLimit }: Room,
): NewSessionEvent[] {
  message.messageId ??= randomUUID();
  const { messageId } = message;
  prepareChat(scope, messageId);
  const { text, chatRow } = recordAbove(scope, { messageId, contextLimit, isToCome });
  const current = { ...beginTurn(message, text), chatRow, taskId };
  const events = withUserEvent(listTalk(scope), current);
  return [...events.slice(0, -1), append(scope.agentId, events.at(-1)!)];
}

/**
 * What an agent needs to know for a message that another one has sent it: what it has been asked and has answered, and what
 * the two have written since. As much of that as fits; a summary would cost more than most answers.
 */
function recallExchange(agentId: string, message: TurnMessage, { contextLimit, historyBudget }: Room) {
  const scope = { agentId, resetAt: listClearings()[agentId] ?? null };
  const { history, stops } = exchangeWith(message.display?.fromAgentId ?? '', scope, contextLimit);
  const talk = listTalk(scope);
  const since = projectHistoryEvents(history, talk.at(-1)?.seq);
  const events = withUserEvent([...talk, ...since], beginTurn(message, stops)).map(complete);
  const kept = trimEventsByTokenBudget(events.map(withShortResult), historyBudget);
  // What was said matters more than what was looked up for it.
  return kept.length > 1 ? kept : trimEventsByTokenBudget(events.flatMap(wordsOnly), historyBudget);
}

const withShortResult = (event: SessionEvent): SessionEvent =>
  event.type === 'tool/result' ? { ...event, content: resultText(event.content) } : event;

function wordsOnly(event: SessionEvent): SessionEvent | [] {
  if (event.type === 'tool/result') return [];
  if (event.type !== 'assistant/message') return event;
  const { toolCalls: _, reasoning: __, ...said } = event;
  return said.content ? said : [];
}
