import type { RetryReason, SubagentProgress } from '../../shared/records/chat.ts';
import type { LlmCall, ToolSchema } from '../llm/types.ts';
import type { GatewayLease } from '../llmProxy/index.ts';
import type { SessionEvent, SessionService, TurnNotification } from './logTypes.ts';

export type * from './logTypes.ts';

/** Whom and what a turn belongs to; handed to every tool and sent along with every event. */
export interface TurnMeta {
  taskId?: string;
  agentId?: string;
  jobId?: string | null;
  chatSessionId?: string | null;
  executionId?: string | null;
  nodeId?: string | null;
  crewId?: string;
  speakerId?: string;
  speakerName?: string;
  /** The turn that a sub-agent works for. */
  parentTaskId?: string | null;
}

interface OfTurn {
  sessionId: string;
  meta?: TurnMeta;
}

/** Every event of a runtime context with its payload. Listeners have run when `raise` returns. */
export interface ContextEvents {
  'session/event': { sessionId: string; event: SessionEvent };
  'agent/step-started': OfTurn & { step: number };
  'agent/chunk': OfTurn & { text: string };
  'agent/reasoning-chunk': OfTurn & { text: string };
  /** A tool's name is known while its arguments still stream. */
  'agent/tool-pending': OfTurn & { name: string };
  /** Tool calls that the model had written into its text were cut out of it. */
  'agent/content-replaced': OfTurn & { previous: string; content: string };
  'agent/tool-started': OfTurn & { name: string; args: Record<string, unknown> };
  'agent/tool-finished': OfTurn & { name: string; result: string; error?: true };
  'agent/llm-retry': OfTurn & {
    attempt: number;
    maxAttempt: number;
    delayMs: number;
    /** Text of the failed attempt was shown and will be written anew. */
    hasPartial: boolean;
    reason: RetryReason;
    error: string;
  };
  /** The model is back, without anything to show of it yet. */
  'agent/llm-recovered': OfTurn;
  'agent/error': OfTurn & { error: string };
  'agent/status': OfTurn & { status: CompactionStatus };
  'agent/notification': OfTurn & { notification: TurnNotification };
  'agent/notification-consumed': OfTurn & { deliveryId: string };
  'agent/notification-withdrawn': OfTurn & { deliveryId: string };
  'agent/subagent-progress': Partial<OfTurn> & { subagent: SubagentProgress };
  /** Comes twice in a chat turn: from the turn, with `steps`, and from the chat service, with `meta`. */
  'agent/turn-finished': OfTurn & { reason: string; steps?: number };
}

export type CompactionStatus =
  'compacting_context' | 'compacting_intraturn' | 'compacting_reviewing' | 'compacting_done';

/** Answers with a verdict to block the call, with nothing to let it pass. */
export type ApprovalGate = (
  toolName: string,
  args: Record<string, unknown>,
  call: CallContext,
) => Verdict | undefined | Promise<Verdict | undefined>;

export interface Verdict {
  reason?: string;
}

export type ContextListeners = {
  [Name in keyof ContextEvents]: (payload: ContextEvents[Name]) => void;
} & { 'tool/approve': ApprovalGate };

export type Disposer = () => void;

/** What turns run over: a session log, tools, and events. One agent keeps one for the life of the process. */
export interface RuntimeContext {
  sessions: SessionService;
  tools: ToolRegistry;
  /** The answer takes the listener away again. */
  on: <Name extends keyof ContextListeners>(name: Name, listener: ContextListeners[Name]) => Disposer;
  raise: <Name extends keyof ContextEvents>(name: Name, payload: ContextEvents[Name]) => void;
  /** Asks the `tool/approve` listeners in their order; the first verdict counts. */
  approve: ApprovalGate;
  /** Runs `setUp` now, and what it answers when the context is disposed or the answer is called. */
  effect: (setUp: () => Disposer) => Disposer;
  dispose: Disposer;
}

export interface ToolDefinition {
  description: string;
  /** JSON schema of the arguments. */
  parameters: object;
  /**
   * What the tool understands of the arguments that a model wrote; fails where it would do something else than was asked.
   * Without it they reach the tool as they are.
   */
  readArguments?(written: Record<string, unknown>): Record<string, unknown>;
  /**
   * Answers text, or a value that is sent as JSON; fails by throwing.
   * The arguments are an object, but its members are whatever the model wrote.
   */
  execute(args: Record<string, unknown>, call: CallContext): unknown;
  /** It answers page by page, and keeps each page to `resultTokens`. Other large results go to a file. */
  isPaged?: true;
  /** It changes nothing. Built-in tools are known for that by their names. */
  onlyReads?: true;
}

/** A call with what the model was told. */
export interface ToolExchange {
  id: string;
  /** Stands for the answer of the model in which it was written. */
  message: symbol;
  /** Absent as long as the tool runs. */
  result?: string;
}

/** What a tool knows of the turn that calls it. */
export interface CallContext {
  sessionId: string;
  exchange: ToolExchange;
  /** Whether the model had the result of another call before it when it wrote this one. */
  hasInView: (exchange: ToolExchange) => boolean;
  /** Names what the model remembers: its chat with the user over all turns, or else this turn alone. */
  conversation: string;
  step: number;
  runtimeCtx: RuntimeContext;
  llm: LlmCall;
  signal?: AbortSignal;
  contextLimit: number;
  /** How large a result the model can be given now. */
  resultTokens: number;
  toolMeta?: TurnMeta;
  /** The hold on the model gateway; a background sub-agent takes one of its own. */
  proxyLease: GatewayLease | null;
  /** 1 inside a sub-agent. */
  spawnDepth: number;
  /** Background sub-agents deliver their results through the turn's inbox. */
  subagentAutoDeliver: boolean;
}

export interface ToolRegistry {
  /** In the order in which the model sees the tools; a replaced tool keeps its place. */
  readonly registry: ReadonlyMap<string, ToolDefinition>;
  register: (name: string, definition: ToolDefinition) => void;
  unregister: (name: string) => void;
  has: (name: string) => boolean;
  schemas: () => ToolSchema[];
  /** Throws when the tool is unknown, fails, or is blocked by a `tool/approve` listener (`ToolBlockedError`). */
  call: (name: string, args: Record<string, unknown>, call: CallContext) => Promise<unknown>;
}
