import { fitting, keepEnds } from '../../window/cut.ts';
import { estimateTokens } from '../../window/tokens.ts';
import {
  type Citation,
  type ContextSegment,
  type ContextSnapshot,
  getSnapshot,
  isWorkingTask,
  listSummaries,
  listSummarised,
  type TaskRecord,
} from '../store/index.ts';
import type { ConversationScope } from '../types.ts';

/** Every request pays for what the user has said for good, and for earlier summaries: neither takes more than this. */
const MOST_TOKENS = 12_000;
/** What the user has said for good takes at most this share of the window, */
const DURABLE_SHARE = 0.3;
/** the newest summary this one, */
export const SUMMARY_SHARE = 0.2;
/** and the tasks this one. */
const TASKS_SHARE = 0.15;
/** Earlier summaries take at most this share of what a window has beyond a small one. */
const EARLIER_SHARE = 1 / 4;
const SMALL_WINDOW = 8192;
/** Some 160 tokens each, in every request. */
const MAX_DIRECTORY_ENTRIES = 24;
/** A small window has room for few. */
const WINDOW_TOKENS_PER_ENTRY = 8000;

/** Where a summarised conversation stands, as far as there is room to tell it. A search finds everything else. */
export interface WorkingView {
  phase: ContextSnapshot['phase'];
  /** The result of the newest review, without the lists that are kept apart from it. */
  recovery: object | null;
  tasks: TaskRecord[];
  /** With the numbers by which a review ends them. */
  durable: (Citation & { durableId: number })[];
  currentSegment: ContextSegment | null;
  historyDirectory: object[];
}

export function workingView(scope: ConversationScope, contextLimit: number): WorkingView {
  const { phase, recovery, tasks, durable, activeSegment } = getSnapshot(scope);
  return {
    phase,
    recovery: recovery && withoutLists(recovery),
    tasks: fitting(tasks.filter(isWorkingTask), contextLimit * TASKS_SHARE),
    durable: newest(
      durable.map((entry, index) => ({ durableId: index + 1, ...entry })),
      Math.min(contextLimit * DURABLE_SHARE, MOST_TOKENS),
    ),
    currentSegment: activeSegment && {
      ...activeSegment,
      summary: keepEnds(activeSegment.summary ?? '', Math.floor(contextLimit * SUMMARY_SHARE)),
    },
    historyDirectory: historyDirectory(scope, contextLimit),
  };
}

/** What was said before the part that the newest summary covers, as far as there is room, oldest first. */
export function listEarlierSummaries(scope: ConversationScope, contextLimit: number): string[] {
  const [, ...earlier] = listSummaries(scope, MAX_DIRECTORY_ENTRIES);
  return withRoom(earlier, contextLimit).reverse();
}

/** The summaries that the model still sees, as it sees them, and that it won't see beside the next one, oldest first. */
export function listLeavingSummaries(scope: ConversationScope, contextLimit: number): string[] {
  const [newest, ...earlier] = listSummaries(scope, MAX_DIRECTORY_ENTRIES);
  if (newest === undefined) return [];
  const seen = [newest, ...withRoom(earlier, contextLimit)];
  const staying = Math.min(withRoom(seen, contextLimit).length, MAX_DIRECTORY_ENTRIES - 1);
  const mostTokens = Math.floor(contextLimit * SUMMARY_SHARE);
  return seen
    .slice(staying)
    .map(summary => keepEnds(summary, mostTokens))
    .reverse();
}

/** Those of the summaries, newest first, that have room behind the newest one of all. */
function withRoom(summaries: string[], contextLimit: number): string[] {
  let left = Math.min((contextLimit - SMALL_WINDOW) * EARLIER_SHARE, MOST_TOKENS);
  const end = summaries.findIndex(summary => {
    left -= estimateTokens(summary);
    return left < 0;
  });
  return end < 0 ? summaries : summaries.slice(0, end);
}

/** The newest closed parts of the conversation. */
function historyDirectory(scope: ConversationScope, contextLimit: number): object[] {
  const limit = Math.min(MAX_DIRECTORY_ENTRIES, Math.ceil(contextLimit / WINDOW_TOKENS_PER_ENTRY));
  return listSummarised(scope, limit).map(({ agentId: _, createdAt: __, ...entry }) => entry);
}

function withoutLists(recovery: NonNullable<ContextSnapshot['recovery']>): object {
  const { tasks: _, durable: __, ended: ___, ...rest } = recovery;
  return rest;
}

const newest = <Item extends object>(oldestFirst: Item[], tokenBudget: number): Item[] =>
  fitting(oldestFirst.toReversed(), tokenBudget).toReversed();
