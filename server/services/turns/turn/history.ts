import { randomUUID } from 'node:crypto';
import { listAsides } from '../../../models/chatNews.ts';
import { listClearings } from '../../../models/latestMessages.ts';
import { maybeCompact } from '../../../runtime/compaction/index.ts';
import {
  append,
  listConversation,
  prepareScope,
  type StoredEvent,
} from '../../../runtime/conversation/index.ts';
import type { ConversationScope } from '../../../runtime/conversation/types.ts';
import type { LlmCall } from '../../../runtime/llm/types.ts';
import { trimEventsByTokenBudget } from '../../../runtime/requestGuard/index.ts';
import type { CompactionStatus, NewSessionEvent, SessionEvent } from '../../../runtime/session/types.ts';
import { atMost } from '../../../shared/atMost.ts';
import type { HistoryItem } from '../../../shared/records/chat.ts';
import { exchangeWith, recordAbove } from '../chatRecord/index.ts';
import { repliesStored } from '../progress.ts';
import { currentTime } from '../prompt/currentTime.ts';
import { isFromAgent, type TurnMessage } from '../turnMessage.ts';
import { projectHistoryEvents } from './projectHistory.ts';
import type { MessageTurn } from './runner.ts';
import { userEvent, withUserEvent } from './userEvent.ts';

const SUMMARY_HEADING =
  '[会话摘要] 本会话延续自早前内容，以下为压缩后的当前任务状态摘要。请以「当前任务与意图」「待办与下一步」两段为准继续工作，不要重复「已完成」段中的事项：';
/** Of events that were taken from a row of the history. */
const LEGACY_ID = /^legacy:[^:]+:(.+):\d+$/;
const COMPACTED_NOTICE = '[系统] 上文较早的对话已压缩为摘要。';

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
  return scope ? loadPlainChat(scope, turn, room) : loadExchange(agentId, message, room);
}

/** The chat with the user, with which the message is stored. */
function loadPlainChat(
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
function loadExchange(
  agentId: string,
  message: TurnMessage,
  { contextLimit, historyBudget }: Room,
): NewSessionEvent[] {
  const scope = { agentId, resetAt: listClearings()[agentId] ?? null };
  const { history, stops } = exchangeWith(message.display?.fromAgentId ?? '', scope, contextLimit);
  const talk = listTalk(scope);
  const since = projectHistoryEvents(history, talk.at(-1)?.seq);
  const events = withUserEvent([...talk, ...since], beginTurn(message, stops));
  return trimEventsByTokenBudget(events.map(complete), historyBudget);
}

/**
 * The open part of the conversation. Its beginning was taken from the history, in which all stands that has come into the
 * chat: that is told by records, as it would else pass for words of the user and the agent.
 */
function listTalk(scope: ConversationScope): NewSessionEvent[] {
  const events = listConversation(scope);
  const rowOf = (event: StoredEvent) => LEGACY_ID.exec(event.eventId)?.[1];
  const rows = new Set(events.flatMap(event => rowOf(event) ?? []));
  if (rows.size === 0) return events;
  const asides = listAsides([...rows]);
  return events.filter(event => !asides.has(rowOf(event) ?? ''));
}

/** Takes over chats from before the store, without the message that is being sent now. */
export function prepareChat(scope: ConversationScope, excludeMessageId?: string): void {
  // Rows arrive one by one, but the ids of their tool calls must differ.
  let position = 0;
  const projectLegacy = (history: HistoryItem[]) => {
    const events = projectHistoryEvents(history, position);
    position += events.length;
    return events;
  };
  prepareScope(scope, { projectLegacy, excludeMessageId });
}

/** The history that came with the message, its older part summarised where it outgrows the budget. */
export async function loadGivenHistory(
  agentId: string,
  message: TurnMessage,
  options: {
    llm: LlmCall;
    contextLimit: number;
    historyBudget: number;
    signal: AbortSignal;
    onStatus: (status: CompactionStatus) => void;
  },
): Promise<NewSessionEvent[]> {
  const history = withUserEvent(projectHistoryEvents(message.history), beginTurn(message)).map(complete);
  const compaction = await maybeCompact({
    agentId,
    historyEvents: history,
    ...options,
  });
  const { summaryToInject, eventsToUse, compacted } = compaction;
  const kept = trimEventsByTokenBudget(eventsToUse, options.historyBudget);
  if (kept.length < eventsToUse.length) {
    console.log(
      `[NodeRuntimeChat] The history was cut to its budget: ${eventsToUse.length} → ${kept.length}`,
    );
  }
  return [
    ...(summaryToInject ? [systemMessage(`${SUMMARY_HEADING}\n${summaryToInject}`)] : []),
    ...(isQuestionAlone(kept) ? lastAnswer(history) : []),
    ...kept,
    ...(compacted ? [systemMessage(COMPACTED_NOTICE)] : []),
  ];
}

/** The message with what the model reads beside it. */
const beginTurn = (message: TurnMessage, record: string | null = null): NewSessionEvent => ({
  ...userEvent(message),
  beside: [currentTime(), record].filter(Boolean).join('\n\n'),
});

const systemMessage = (content: string): NewSessionEvent => ({ type: 'system/message', content });

const isQuestionAlone = (events: SessionEvent[]) => events.length === 1 && events[0]!.type === 'user/message';

/** A question often refers to the answer before it, which is kept even when nothing else fits. */
function lastAnswer(history: SessionEvent[]): NewSessionEvent[] {
  const answer = history.findLast(
    event => event.type === 'assistant/message' && event.content && !event.toolCalls?.length,
  );
  return answer ? [{ type: 'assistant/message', content: answer.content }] : [];
}

function complete(event: NewSessionEvent, index: number): SessionEvent {
  return { timestamp: new Date().toISOString(), ...event, seq: index + 1 };
}
