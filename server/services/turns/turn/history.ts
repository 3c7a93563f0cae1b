/*
 * Builds the events that a turn starts from out of the history sent with its message. The history
 * is projected to events and joined with the new user event; compaction may then put a summary in
 * place of the older part, and the rest is trimmed to the token budget.
 */
import { maybeCompact } from '../../../runtime/compaction/index.ts';
import type { LlmCall } from '../../../runtime/llm/types.ts';
import { trimEventsByTokenBudget } from '../../../runtime/requestGuard/index.ts';
import type { CompactionStatus, NewSessionEvent, SessionEvent } from '../../../runtime/session/types.ts';
import type { TurnMessage } from '../turnMessage.ts';
import { projectHistoryEvents } from './projectHistory.ts';
import { beginTurn, complete, withUserEvent } from './userEvent.ts';

const SUMMARY_HEADING =
  '[会话摘要] 本会话延续自早前内容，以下为压缩后的当前任务状态摘要。请以「当前任务与意图」「待办与下一步」两段为准继续工作，不要重复「已完成」段中的事项：';
const COMPACTED_NOTICE = '[系统] 上文较早的对话已压缩为摘要。';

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
  // The new question joins before compaction and trimming, so both work on the complete list.
  const history = withUserEvent(projectHistoryEvents(message.history), beginTurn(message)).map(complete);
  const compaction = await maybeCompact({
    agentId,
    historyEvents: history,
    ...options,
  });
  const { summaryToInject, eventsToUse, compacted } = compaction;
  // Trimmed even after compaction, since what that leaves may still exceed the budget.
  const kept = trimEventsByTokenBudget(eventsToUse, options.historyBudget);
  if (kept.length < eventsToUse.length) {
    console.log(
      `[NodeRuntimeChat] The history was cut to its budget: ${eventsToUse.length} → ${kept.length}`,
    );
  }
  // The summary stands first because it covers what came before the kept events, and a rescued
  // answer stands directly before its question.
  return [
    ...(summaryToInject ? [systemMessage(`${SUMMARY_HEADING}\n${summaryToInject}`)] : []),
    ...(isQuestionAlone(kept) ? lastAnswer(history) : []),
    ...kept,
    ...(compacted ? [systemMessage(COMPACTED_NOTICE)] : []),
  ];
}

const systemMessage = (content: string): NewSessionEvent => ({ type: 'system/message', content });

const isQuestionAlone = (events: SessionEvent[]) => events.length === 1 && events[0]!.type === 'user/message';

/** A question often refers to the answer before it, which is kept even when nothing else fits. */
function lastAnswer(history: SessionEvent[]): NewSessionEvent[] {
  // Searches the full history, not the trimmed one, from its end. Messages with tool calls are
  // passed over, so the text found is an answer and not the words before a call.
  const answer = history.findLast(
    event => event.type === 'assistant/message' && event.content && !event.toolCalls?.length,
  );
  return answer ? [{ type: 'assistant/message', content: answer.content }] : [];
}
