import { trimEventsByTokenBudget } from '../requestGuard/index.ts';
import type { CompactionStatus, SessionEvent } from '../session/types.ts';
import { DEFAULT_CONTEXT_LIMIT } from '../window/tokens.ts';
import { formatCall, formatResult } from './exchanges.ts';
import { SUMMARIZE_PROMPT } from './prompts.ts';
import { lastPromptTokens } from './promptTokens.ts';
import { type CompactionRecord, getRecord, saveRecord } from './records.ts';
import { requestSummary, type SummaryAnswer, type SummaryCall, summaryInput } from './summaryCall.ts';

/** A previous prompt that filled this share of the window calls for a summary. */
const THRESHOLD_RATIO = 0.65;

/** A history whose older part is known from a summary. */
interface CompactedHistory {
  summary?: string;
  events: SessionEvent[];
}

/**
 * Keeps the history that a caller hands to the next turn inside the window: its older part becomes a summary,
 * kept for later turns. Never fails; without a summary the turn gets the history as it is.
 */
export async function maybeCompact({
  agentId,
  historyEvents,
  contextLimit = DEFAULT_CONTEXT_LIMIT,
  historyBudget = 0,
  onStatus = () => {},
  ...call
}: SummaryCall & {
  agentId: string;
  /** Without system events, and with the user's current message at the end. */
  historyEvents: SessionEvent[];
  contextLimit?: number;
  /** In tokens. */
  historyBudget?: number;
  onStatus?: (status: CompactionStatus) => void;
}): Promise<{ summaryToInject?: string; eventsToUse: SessionEvent[]; compacted: boolean }> {
  const known = skipCompacted(historyEvents, getRecord(agentId));
  const unchanged = { summaryToInject: known.summary, eventsToUse: known.events, compacted: false };
  const isPromptLarge = lastPromptTokens(agentId) >= contextLimit * THRESHOLD_RATIO;
  const cut = chooseCut(known.events, historyBudget, isPromptLarge);
  if (cut === 0) return unchanged;

  onStatus('compacting_context');
  try {
    const old = known.events.slice(0, cut);
    const text = formatHistory(old);
    const { text: summary, failure } = await summarize(text, known.summary, contextLimit, call);
    if (failure) throw new Error(failure);
    saveRecord(agentId, {
      summary,
      createdAt: new Date().toISOString(),
      compactedCount: historyEvents.length - known.events.length + cut,
      lastCompactedContent: old.findLast(event => event.content)?.content ?? undefined,
    });
    return { summaryToInject: summary, eventsToUse: known.events.slice(cut), compacted: true };
  } catch (error) {
    console.warn('[Compaction] 压缩失败，使用原始历史:', (error as Error).message);
    return unchanged;
  } finally {
    onStatus('compacting_done');
  }
}

/** Summarises a text or a history on request; fails when the model does. */
export async function compactNow({
  agentId,
  history = [],
  text,
  persist = true,
  contextLimit = DEFAULT_CONTEXT_LIMIT,
  ...call
}: SummaryCall & {
  agentId: string;
  history?: { role: string; content: string }[];
  /** Summarised in the place of the history. */
  text?: string;
  /** Whether the agent goes on from this summary. */
  persist?: boolean;
  contextLimit?: number;
}): Promise<string> {
  const lines = history.map(({ role, content }) => `${role === 'user' ? '用户' : '助手'}: ${content}`);
  // What the agent doesn't go on from has nothing to do with what it knows either.
  const prior = persist ? getRecord(agentId)?.summary : undefined;
  const answer = await summarize(text ?? lines.join('\n'), prior, contextLimit, call);
  if (answer.failure === 'SUMMARY_LENGTH_LIMIT') throw new Error(answer.failure);
  if (answer.text && persist) {
    saveRecord(agentId, {
      summary: answer.text,
      createdAt: new Date().toISOString(),
      compactedCount: history.length,
      lastCompactedContent: history.at(-1)?.content,
    });
  }
  return answer.text;
}

function formatHistory(events: SessionEvent[]): string {
  return events.flatMap(formatEvent).join('\n');
}

function summarize(
  history: string,
  priorSummary: string | undefined,
  contextLimit: number,
  call: SummaryCall,
): Promise<SummaryAnswer> {
  const input = summaryInput('待压缩的对话历史：', history, priorSummary, contextLimit);
  return requestSummary(SUMMARIZE_PROMPT, input, call);
}

function formatEvent(event: SessionEvent): string[] {
  switch (event.type) {
    case 'user/message':
      return [`用户: ${event.content ?? ''}`];
    case 'assistant/message': {
      const calls = (event.toolCalls ?? []).map(call => formatCall(call.name, call.arguments));
      return [`助手: ${(event.content ?? '').slice(0, 800)}`, ...calls];
    }
    case 'tool/result':
      return [formatResult(event.content)];
    case 'system/message':
      return [];
  }
}

/**
 * Leaves out what the agent's summary covers. A repeated text is taken for its oldest event, so that nothing
 * is hidden that the summary doesn't know; a summary whose end isn't found is not used.
 */
function skipCompacted(events: SessionEvent[], record: CompactionRecord | undefined): CompactedHistory {
  const lastContent = record?.lastCompactedContent;
  const lastCompacted = lastContent ? events.findIndex(event => event.content === lastContent) : -1;
  const end = events.findIndex((event, i) => i > lastCompacted && event.type === 'user/message');
  if (!record?.summary || lastCompacted === -1 || end === -1) return { events };
  return { summary: record.summary, events: events.slice(end) };
}

/** Where the part begins that stays as it is: at a user's message, or at 0 when nothing is to be summarised. */
function chooseCut(events: SessionEvent[], historyBudget: number, isPromptLarge: boolean): number {
  const fitting = historyBudget > 0 ? trimEventsByTokenBudget(events, historyBudget) : events;
  if (fitting.length < events.length) return events.length - fitting.length;
  const recent = Math.max(8, Math.min(16, Math.floor(events.length / 4)));
  if (!isPromptLarge || events.length <= recent + 2) return 0;
  const upToRecent = events.slice(0, events.length - recent + 1);
  const cut = upToRecent.findLastIndex(event => event.type === 'user/message');
  return cut <= 2 ? 0 : cut;
}
