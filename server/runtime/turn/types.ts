import type { LoopGuard, ToolStep } from '../../shared/records/chat.ts';
import type { ConversationScope } from '../conversation/types.ts';
import type { LlmCall, LlmUsage, ModelStream, WireMessage } from '../llm/types.ts';
import type { GatewayLease } from '../llmProxy/index.ts';
import type { RuntimeContext, SessionEvent, TurnMeta, TurnNotification } from '../session/types.ts';

export interface TurnOptions {
  llm: LlmCall;
  /** Steps in one budget window. */
  maxIterations?: number;
  /** At the end of a window the model may ask for another one. */
  renewableBudget?: boolean;
  initialLoopGuard?: LoopGuard;
  /** The model's window in tokens. */
  contextLimit?: number;
  signal?: AbortSignal;
  toolMeta?: TurnMeta;
  inbox?: TurnInbox;
  proxyLease?: GatewayLease | null;
  spawnDepth?: number;
  /** The newest message of a user was written by the system for this very work: it is never cut. */
  keepsPrompt?: boolean;
  /** Text that every request must still hold once it has been cut to the window. */
  protectedKnowledge?: string;
  subagents?: TurnSubagents;

  llmStream?: ModelStream;
  llmRetryDelays?: number[];
  streamSilenceDiagnoseMs?: number;
  /** Whether the network works; asked when a stream has gone silent. */
  networkProbe?: () => Promise<boolean>;
  intraCompactTimeoutMs?: number;
  /** Milliseconds since the epoch. */
  now?: () => number;

  /** Plain chats: which stored conversation this is, and what keeps it inside the window. */
  contextScope?: ConversationScope;
  contextProtocol?: ConversationProtocol;
  /** Plain chats: tokens that the history may take. */
  historyBudget?: number;
  reviewLimits?: Record<string, number>;

  /** Written by the turn for the context protocol, which reads this very record: never copy it. */
  contextRuntime?: { summaryFailures: number; retryAt: number };
  /** Written by the turn when the next request of a plain chat doesn't fit; the protocol clears it with a summary. */
  needsSummary?: boolean;
  /** Written by the turn: the size in tokens from which a request is compacted. */
  intraTrigger?: number;
}

/** How a turn ended: the model's own finish reason, as a rule `stop`, or one of the turn's. */
export type TurnEnd = 'max-iterations' | 'loop-breaker' | 'cancelled' | 'error';

export interface TurnResult {
  reason: TurnEnd | (string & {});
  steps: number;
  /** The answer; absent after an error. */
  content?: string;
  /** After a cancel: what had been written until then. */
  partial?: string;
  error?: string;
  /** What was thrown; a model's error tells its HTTP status and code. */
  cause?: unknown;
  finishReason?: string | null;
  usage?: LlmUsage | null;
  trail: ToolStep[];
  /** Milliseconds spent in model calls. */
  llmMs: number;
  llmCalls: number;
  thinking: string;
}

/** Messages that reach a turn while it runs. */
export interface TurnInbox {
  /** Hands over the oldest message and drops it once `consume` has taken it; answers whether one was taken. */
  drain: (consume: (message: InboxMessage, deliveryId: string) => boolean) => boolean;
  /** Takes nothing more; what is left goes back to the agent's queue. Safe to call twice. */
  close: () => void;
}

export interface InboxMessage {
  content: string;
  /** What the model sees instead of `content`. */
  modelContent?: string;
  display?: NotificationCard;
}

export type NotificationCard = Pick<
  TurnNotification,
  'kind' | 'fromAgentId' | 'fromName' | 'text' | 'timestamp'
>;

/** A turn's background sub-agents. */
export interface TurnSubagents {
  /** Waits for those that still run; `joined` tells whether anything was running or ready. */
  join: (
    parentAgentId: string,
    parentTaskId: string,
    options: { signal?: AbortSignal; onWait: (running: number) => void },
  ) => Promise<{ joined: boolean; results: JoinedResult[] }>;
  cancelParent: (parentAgentId: string, parentTaskId: string) => void;
}

export type JoinedResult = InboxMessage & { deliveryId: string };

/** What keeps a plain chat inside the model's window from turn to turn. */
export interface ConversationProtocol {
  /** Compacts and reviews what is due before a request is built. */
  ensureContextReady: (
    ctx: RuntimeContext,
    sessionId: string,
    options: TurnOptions,
    llmStream: ModelStream,
    step: number,
  ) => Promise<{ ok: true } | { reason: 'cancelled' } | { reason: 'error'; error: Error }>;
  /** False when the conversation was compacted and must be reviewed before any tool runs. */
  isRunning: (scope: ConversationScope) => boolean;
  projectEvents: (scope: ConversationScope, events: SessionEvent[], contextLimit: number) => SessionEvent[];
  /** Throws when a request has lost what it must hold. */
  validateProjectedMessages: (
    scope: ConversationScope,
    events: SessionEvent[],
    messages: WireMessage[],
  ) => void;
}
