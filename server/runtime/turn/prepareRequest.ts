import { t } from '../../i18n/index.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { WireMessage } from '../llm/types.ts';
import { comfortableLimit, roomBeside } from '../requestGuard/index.ts';
import { estimateToolsTokens, totalMessageTokens } from '../window/tokens.ts';
import { budgetWarning } from './budget.ts';
import { drainInbox } from './deliveries.ts';
import { compactExchanges } from './intraCompaction.ts';
import { callForSummary, endUnready, ensureReady, isPlainChat } from './readiness.ts';
import { fitsUncut, guardRequest, readHistory } from './request.ts';
import { cancelTurn, failTurn, instruct, isCancelled, raise, type Turn } from './state.ts';
import type { TurnResult } from './types.ts';

/** Brings in what has arrived, makes room, and builds the next request; or ends the turn before it is sent. */
export async function prepareRequest(turn: Turn): Promise<WireMessage[] | TurnResult> {
  const stepsDone = turn.step - 1;
  if (isCancelled(turn)) return cancelTurn(turn, stepsDone);
  drainInbox(turn);
  warnOfBudget(turn);

  const notReady = await ensureReady(turn);
  if (notReady) return endUnready(turn, stepsDone, notReady);
  if (isPlainChat(turn)) readTools(turn);
  const history = readHistory(turn);
  const messages = isPlainChat(turn) ? history : await compactExchanges(turn, history);
  // A summary takes a while: the user may have stopped the turn meanwhile.
  if (isCancelled(turn)) return cancelTurn(turn, stepsDone);

  try {
    if (isPlainChat(turn) && !fitsUncut(turn, messages) && callForSummary(turn)) return prepareRequest(turn);
    const request = guardRequest(turn, messages, turn.tools);
    checkKnowledge(turn, request);
    logRequest(turn, messages, request);
    return request;
  } catch (failure) {
    if (callForSummary(turn)) return prepareRequest(turn);
    raise(turn, 'agent/error', { error: messageOf(failure) });
    return failTurn(turn, stepsDone, failure);
  }
}

/** The more room the tools take, the earlier the turn is compacted. */
export function readTools(turn: Turn): void {
  turn.tools = turn.ctx.tools.schemas();
  const { contextLimit, options } = turn;
  const limit = options.keepsPrompt ? roomBeside(readHistory(turn), contextLimit) : contextLimit;
  const room = comfortableLimit(limit, estimateToolsTokens(turn.tools));
  turn.options.intraTrigger = Math.floor(room * 0.65);
}

function warnOfBudget(turn: Turn): void {
  const { window, step, options } = turn;
  const warning = budgetWarning(window, step, options.renewableBudget ?? false);
  if (!warning) return;
  window.warned = true;
  console.log(`[agentLoop] The model is told what is left of its steps: ${step}/${window.end}`);
  instruct(turn, warning);
}

function checkKnowledge(turn: Turn, request: WireMessage[]): void {
  const { protectedKnowledge: knowledge } = turn.options;
  if (!knowledge) return;
  const isKept = request.some(({ content }) => typeof content === 'string' && content.includes(knowledge));
  if (!isKept) throw new Error(t('chat.knowledgeLost'));
}

function logRequest(turn: Turn, messages: WireMessage[], request: WireMessage[]): void {
  const dropped = messages.length - request.length;
  console.log(
    `[agentLoop] Step ${turn.step}: ${request.length} messages, about ${totalMessageTokens(request)}/${turn.contextLimit} tokens` +
      (dropped > 0 ? `, ${dropped} left out` : ''),
  );
}
