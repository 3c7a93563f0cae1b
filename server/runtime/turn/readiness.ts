import { cancelTurn, failTurn, type Turn } from './state.ts';
import type { TurnResult } from './types.ts';

export type NotReady = { reason: 'cancelled' } | { reason: 'error'; error: Error };

/** Whether the turn belongs to a stored conversation, which is compacted and reviewed from turn to turn. */
export const isPlainChat = ({ options }: Turn): boolean =>
  Boolean(options.contextScope && options.contextProtocol);

/** Lets a plain chat compact and review what is due; other turns are always ready. */
export async function ensureReady(turn: Turn): Promise<NotReady | null> {
  const { ctx, sessionId, options, llmStream, step } = turn;
  if (!isPlainChat(turn)) return null;
  const { ensureContextReady } = options.contextProtocol!;
  const answer = await ensureContextReady(ctx, sessionId, options, llmStream, step);
  return 'ok' in answer ? null : answer;
}

/**
 * A conversation that doesn't fit calls for a summary, however short its open part is. Answers whether one may still
 * help.
 */
export function callForSummary(turn: Turn): boolean {
  const { options } = turn;
  if (!isPlainChat(turn) || options.needsSummary) return false;
  options.needsSummary = true;
  return true;
}

/** The conversation was compacted while the model was answering: what it asked for rests on an old view. */
export function isContextStale(turn: Turn): boolean {
  const { contextProtocol, contextScope } = turn.options;
  return isPlainChat(turn) && !contextProtocol!.isRunning(contextScope!);
}

export function endUnready(turn: Turn, steps: number, why: NotReady): TurnResult {
  return why.reason === 'cancelled' ? cancelTurn(turn, steps) : failTurn(turn, steps, why.error);
}
