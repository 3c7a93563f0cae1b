import { messageOf } from '../../shared/messageOf.ts';
import {
  applyIntraOverlay,
  fallbackExchangeSummary,
  type IntraOverlay,
  splitCurrentTurn,
  summarizeExchangeGroups,
} from '../compaction/index.ts';
import type { WireMessage } from '../llm/types.ts';
import { estimateTokens, messageTokens, totalMessageTokens } from '../window/tokens.ts';
import { raise, type Turn } from './state.ts';

/**
 * How the older tool exchanges of a long turn are kept out of its requests. Only the requests change, never
 * the log; all of this is forgotten when the turn ends.
 */
export interface IntraCompaction {
  /** What stands in the requests for the first exchanges of the turn. */
  overlay: IntraOverlay | null;
  /** The model's own summary, and how many exchanges it covers. */
  summary: string;
  covered: number;
  failures: number;
  /** The step from which the model is asked again after a failure; 0 when nothing is pending. */
  retryStep: number;
}

const KEEP_RECENT = 2;
/**
 * The user pays for each summary. Where the newest exchanges fill the request by themselves, one would be due
 * at every step: until this many have come since the last, a plain record of them stands beside it.
 */
const SUMMARISE_AGAIN_AT = 5;
const MAX_FAILED_ATTEMPTS = 3;
const RETRY_STEP_DELAYS = [2, 4, 8];

export const startCompaction = (): IntraCompaction => ({
  overlay: null,
  summary: '',
  covered: 0,
  failures: 0,
  retryStep: 0,
});

interface RequestSize {
  /** With the current overlay. */
  requestTokens: number;
  /** Everything up to the last user message. */
  headTokens: number;
  /** How many exchanges followed it. */
  exchanges: number;
  trigger: number;
}

interface Plan {
  /** How many exchanges are to be covered; the newest stay as they are. */
  keepFrom: number;
  askModel: boolean;
  /** Whether a record without the model's help is due if it isn't asked or fails. */
  fallBack: boolean;
}

export function planCompaction(state: IntraCompaction, size: RequestSize, step: number): Plan | null {
  const mayAsk = state.failures < MAX_FAILED_ATTEMPTS && step >= state.retryStep;
  const retryDue = mayAsk && state.retryStep > 0;
  const tooLarge = size.requestTokens >= size.trigger;
  if (!tooLarge && !retryDue) return null;
  // A history that is too large by itself is cut by the request guard; a summary before every step would not
  // help it. But the guard never cuts the current turn: once that is as large, it must be summarised.
  const turnTokens = size.requestTokens - size.headTokens;
  if (size.headTokens >= size.trigger && turnTokens < size.trigger) return null;
  const keepFrom = size.exchanges - KEEP_RECENT;
  const askModel = mayAsk && keepFrom - state.covered >= (state.summary ? SUMMARISE_AGAIN_AT : 1);
  return {
    keepFrom,
    askModel,
    fallBack: (askModel || tooLarge) && keepFrom > (state.overlay?.covered ?? 0),
  };
}

/** The turn's messages with the older exchanges summarised, once they take too much of the window. */
export async function compactExchanges(turn: Turn, messages: WireMessage[]): Promise<WireMessage[]> {
  const { compaction: state, step } = turn;
  const trigger = turn.options.intraTrigger!;
  const current = withOverlay(turn, messages);
  const prompt = turn.options.keepsPrompt && messages.findLast(({ role }) => role === 'user');
  // It is never cut, and has its own part of the window.
  const promptTokens = prompt ? messageTokens(prompt) : 0;
  const requestTokens = totalMessageTokens(current) - promptTokens;
  if (requestTokens < trigger && state.retryStep === 0) return current;

  const { head, groups } = splitCurrentTurn(messages);
  const size = {
    requestTokens,
    headTokens: totalMessageTokens(head) - promptTokens,
    exchanges: groups.length,
    trigger,
  };
  const plan = planCompaction(state, size, step);
  if (!plan) return current;

  const uncovered = groups.slice(state.covered, plan.keepFrom);
  const summarised = plan.askModel && (await askForSummary(turn, uncovered, plan.keepFrom));
  if (!summarised && plan.fallBack) {
    const summary = fallbackExchangeSummary({
      groups: uncovered,
      priorSummary: state.summary,
      // Never at the cost of what the model has summarised.
      tokenBudget: Math.max(512, Math.floor(trigger * 0.25)) + estimateTokens(state.summary),
    });
    state.overlay = { covered: plan.keepFrom, summary };
    console.log(`[agentLoop] The first ${plan.keepFrom} tool exchanges were shortened without a model`);
  }
  return withOverlay(turn, messages);
}

export function withOverlay(turn: Turn, messages: WireMessage[]): WireMessage[] {
  const { overlay } = turn.compaction;
  return overlay ? applyIntraOverlay(messages, overlay) : messages;
}

async function askForSummary(turn: Turn, groups: WireMessage[][], covered: number): Promise<boolean> {
  const { compaction: state, step, llmStream, contextLimit } = turn;
  const { llm, signal, intraCompactTimeoutMs: timeoutMs } = turn.options;
  raise(turn, 'agent/status', { status: 'compacting_intraturn' });
  try {
    const priorSummary = state.summary;
    const summary = await summarizeExchangeGroups({
      llm,
      llmStream,
      groups,
      priorSummary,
      signal,
      timeoutMs,
      contextLimit,
    });
    Object.assign(state, { summary, covered, overlay: { covered, summary }, retryStep: 0 });
    console.log(`[agentLoop] The first ${covered} tool exchanges were summarised`);
    return true;
  } catch (error) {
    state.retryStep = step + (RETRY_STEP_DELAYS[state.failures] ?? RETRY_STEP_DELAYS.at(-1)!);
    state.failures++;
    const next =
      state.failures < MAX_FAILED_ATTEMPTS ? `again in step ${state.retryStep}` : 'not again in this turn';
    console.warn(`[agentLoop] The tool exchanges could not be summarised (${next}): ${messageOf(error)}`);
    return false;
  } finally {
    raise(turn, 'agent/status', { status: 'compacting_done' });
  }
}
