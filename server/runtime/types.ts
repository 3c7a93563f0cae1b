import type {
  LlmCall,
  LlmRequest,
  LlmStreamChunk,
  LlmUsage,
  ToolCall,
  ToolSchema,
  WireMessage,
} from './llm/types.ts';

export type { LlmCall, LlmUsage, ToolCall, ToolSchema, WireMessage } from './llm/types.ts';

/** The model as a turn sees it: given one request, the answer piece by piece. */
export type ModelStream = (request: LlmRequest) => AsyncIterable<LlmStreamChunk>;

// What a session log holds

interface Stored {
  /** Position in the log, from 1. */
  seq: number;
  timestamp: string;
  /** Set by the store of plain chats. */
  eventId?: string;
  fidelity?: string;
}

export interface SystemMessage {
  type: 'system/message';
  content: string;
  /** Set when the message came in while the turn ran. */
  notification?: TurnNotification;
}

export interface UserMessage {
  type: 'user/message';
  content?: string;
  /** Addresses of pictures, as a rule data URLs. */
  images?: string[];
}

export interface AssistantMessage {
  type: 'assistant/message';
  /** Absent or null when the message carries tool calls only. */
  content?: string | null;
  toolCalls?: ToolCall[];
  reasoning?: string;
  usage?: LlmUsage | null;
  /** Who spoke in a crew, and whether the user cut in. */
  agentId?: string;
  agentName?: string;
  interrupted?: boolean;
}

export interface ToolResult {
  type: 'tool/result';
  toolCallId: string;
  name: string;
  content: string;
  /** The whole result where `content` only points to it; never sent to the model. */
  rawContent?: string;
  /** False when the call failed, was refused, skipped or cancelled. */
  ok?: boolean;
}

type SessionRecord = SystemMessage | UserMessage | AssistantMessage | ToolResult;

/** An event as callers append it; the log adds what is missing. */
export type NewSessionEvent = SessionRecord & Partial<Stored>;
export type SessionEvent = SessionRecord & Stored;

/** Stores an event before anybody uses it, and gives the fields that the store decides. */
export type Persister = (sessionId: string, event: SessionEvent) => Partial<SessionEvent> | undefined;

export interface SessionService {
  /** Installs the persister, or clears it when given none. */
  setPersister: (persister?: Persister) => void;
  /** Throws, and stores nothing, when the persister does. */
  append: (sessionId: string, event: NewSessionEvent) => SessionEvent;
  events: (sessionId: string) => SessionEvent[];
  reset: (sessionId: string) => void;
  /** The whole log as the model sees it. */
  deriveMessages: (sessionId: string) => WireMessage[];
}

// Tools

export interface ToolDefinition {
  description: string;
  /** JSON schema of the arguments. */
  parameters: object;
  /**
   * Answers text, or a value that is sent as JSON; fails by throwing.
   * The arguments are an object, but its members are whatever the model wrote.
   */
  execute(args: Record<string, unknown>, call: CallContext): unknown;
}

/** What a tool knows of the turn that calls it. */
export interface CallContext {
  sessionId: string;
  step: number;
  runtimeCtx: RuntimeContext;
  llm: LlmCall;
  signal?: AbortSignal;
  contextLimit: number;
  toolMeta?: TurnMeta;
  /** The hold on the model gateway; a background sub-agent takes one of its own. */
  proxyLease: object | null;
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

// The runtime context and its events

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
  parentTaskId?: string;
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
    error: string;
  };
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

export interface SubagentProgress {
  id: string;
  status: 'waiting' | 'joined' | 'running' | 'completed' | 'failed' | 'cancelled';
  /** How many the turn waits for. */
  count?: number;
  name?: string;
  step?: number;
  tool?: string;
}

/** What the chat's timeline shows of something that reached a running turn. */
export interface TurnNotification {
  /** The delivery id, or for budget notices `budget-…-<task>-<steps>`. */
  id: string;
  kind: 'agent_message' | 'trigger' | 'subagent' | 'budget_renewed' | 'budget_exhausted';
  timestamp: string;
  text: string;
  /** True for an offered message that is not in the log yet; absent in the log itself. */
  pending?: boolean;
  /** What the model sees; absent in the log, whose event carries it. */
  content?: string;
  fromAgentId?: string;
  fromName?: string;
  steps?: number;
  windowSize?: number;
  /** Lets a later "继续" go on with the same loop breaker. */
  continuation?: LoopGuard;
}

export interface LoopGuard {
  lastCallHash?: string | null;
  repeatCount: number;
}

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

// A turn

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
  proxyLease?: object | null;
  spawnDepth?: number;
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
  contextScope?: ContextScope;
  contextProtocol?: ContextProtocol;
  /** Plain chats: tokens that the history may take. */
  historyBudget?: number;
  /** Plain chats: the size of the agent's previous prompt. The protocol sets it to 0 once it has acted on it. */
  lastPromptTokens?: number;
  reviewLimits?: Record<string, number>;

  /** Written by the turn for the context protocol, which reads this very record: never copy it. */
  contextRuntime?: { summaryFailures: number; retryAt: number };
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
  finishReason?: string | null;
  usage?: LlmUsage | null;
  trail: TrailEntry[];
  /** Milliseconds spent in model calls. */
  llmMs: number;
  llmCalls: number;
  thinking: string;
}

/** One tool call of a turn as the chat keeps it. */
export interface TrailEntry {
  kind: 'tool';
  name: string;
  /** The arguments' JSON text. */
  params: string;
  /** The first 2,000 characters. */
  result: string;
  ms: number;
  ok: boolean;
}

/** Messages that reach a turn while it runs. */
export interface TurnInbox {
  /** Hands over the oldest message and drops it once `consume` has returned; answers whether there was one. */
  drain: (consume: (message: InboxMessage, deliveryId: string) => void) => boolean;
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

/** A stored conversation, from its last reset on. */
export interface ContextScope {
  agentId: string;
  resetAt?: string | null;
}

/** What keeps a plain chat inside the model's window from turn to turn. */
export interface ContextProtocol {
  /** Compacts and reviews what is due before a request is built. */
  ensureContextReady: (
    ctx: RuntimeContext,
    sessionId: string,
    options: TurnOptions,
    llmStream: ModelStream,
    step: number,
  ) => Promise<{ ok: true } | { reason: 'cancelled' } | { reason: 'error'; error: string }>;
  /** False when the conversation was compacted and must be reviewed before any tool runs. */
  isRunning: (scope: ContextScope) => boolean;
  projectEvents: (scope: ContextScope, events: SessionEvent[]) => SessionEvent[];
  /** Throws when a request has lost what it must hold. */
  validateProjectedMessages: (scope: ContextScope, events: SessionEvent[], messages: WireMessage[]) => void;
}
