import { messageOf } from '../../shared/messageOf.ts';
import type { ToolStep } from '../../shared/records/chat.ts';
import type { ModelStream, ToolSchema, WireMessage } from '../llm/types.ts';
import type {
  CallContext,
  ContextEvents,
  NewSessionEvent,
  RuntimeContext,
  SessionEvent,
  ToolExchange,
} from '../session/types.ts';
import type { BudgetWindow } from './budget.ts';
import type { IntraCompaction } from './intraCompaction.ts';
import type { RepeatGuard } from './repeatGuard.ts';
import type { TurnOptions, TurnResult } from './types.ts';

/** A running turn. It starts with `runTurn` and ends with its result; nothing of it lives on. */
export interface Turn {
  readonly ctx: RuntimeContext;
  readonly sessionId: string;
  readonly options: TurnOptions;
  readonly contextLimit: number;
  readonly llmStream: ModelStream;
  readonly now: () => number;
  tools: ToolSchema[];
  /** What the model has answered last. */
  request: WireMessage[];
  /** Grows by one after every step that called tools. */
  step: number;
  window: BudgetWindow;
  repeats: RepeatGuard;
  compaction: IntraCompaction;
  /** The texts of all steps, a blank line between them. */
  text: string;
  thinking: string;
  trail: ToolStep[];
  llmMs: number;
  llmCalls: number;
}

export const isCancelled = (turn: Turn): boolean => turn.options.signal?.aborted ?? false;

/** Whatever the model is to see goes through here. */
export function append(turn: Turn, event: NewSessionEvent): SessionEvent {
  return turn.ctx.sessions.append(turn.sessionId, event);
}

/** Tells the model something about this turn, such as that its budget is used up. */
export function instruct(turn: Turn, content: string): void {
  append(turn, { type: 'system/message', content, forTurnOnly: true });
}

type TurnEvent = Exclude<keyof ContextEvents, 'session/event'>;

export function raise<Name extends TurnEvent>(
  turn: Turn,
  name: Name,
  payload: Omit<ContextEvents[Name], 'sessionId' | 'meta'>,
): void {
  const { sessionId, options } = turn;
  turn.ctx.raise(name, { ...payload, sessionId, meta: options.toolMeta } as ContextEvents[Name]);
}

export function callContext(turn: Turn, exchange: ToolExchange, resultTokens: number): CallContext {
  const {
    llm,
    signal,
    toolMeta,
    proxyLease = null,
    spawnDepth = 0,
    inbox,
    contextScope: chat,
  } = turn.options;
  return {
    sessionId: turn.sessionId,
    exchange,
    hasInView: other => turn.request.some(message => tells(message, other)),
    conversation: chat ? `${chat.agentId} ${chat.resetAt}` : `${turn.sessionId} ${toolMeta?.taskId}`,
    step: turn.step,
    runtimeCtx: turn.ctx,
    llm,
    signal,
    contextLimit: turn.contextLimit,
    resultTokens,
    toolMeta,
    proxyLease,
    spawnDepth,
    subagentAutoDeliver: Boolean(inbox),
  };
}

/** Where calls of several messages have the same id, requests name the later ones anew. What was cut tells another text. */
const tells = ({ role, content, tool_call_id: id = '' }: WireMessage, { id: own, result }: ToolExchange) =>
  role === 'tool' && content === result && (id === own || id.startsWith(`${own}-`));

/** Adds a call of the model to the turn's figures, however it ends. */
export async function timed<Result>(turn: Turn, callOfModel: () => Promise<Result>): Promise<Result> {
  const startedAt = turn.now();
  try {
    return await callOfModel();
  } finally {
    turn.llmMs += turn.now() - startedAt;
    turn.llmCalls++;
  }
}

type Ending = Pick<TurnResult, 'reason' | 'steps'> & Partial<TurnResult>;

export function endTurn(turn: Turn, ending: Ending): TurnResult {
  const { trail, llmMs, llmCalls, thinking } = turn;
  return { ...ending, trail, llmMs, llmCalls, thinking };
}

/** `partial` is what had been written when the user stopped the turn. */
export function cancelTurn(turn: Turn, steps: number, partial = turn.text): TurnResult {
  return endTurn(turn, { reason: 'cancelled', steps, partial, content: partial });
}

export function failTurn(turn: Turn, steps: number, cause: unknown): TurnResult {
  return endTurn(turn, { reason: 'error', steps, error: messageOf(cause), cause });
}
