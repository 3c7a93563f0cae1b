// What a conversation consists of, from the turn that makes it to the screen that shows it.

import type { MessageOrigin } from './connectors.ts';

/** One row of `message_log`, the history of every chat; JSON columns arrive as text. */
export interface MessageRow {
  id: string;
  /** `chat`, or the kind of a notice or card. */
  type: string;
  job_id: string | null;
  task_id: string | null;
  /** `dashboard` is the user. */
  from_agent: string | null;
  to_agent: string | null;
  content: string | null;
  crew_id: string | null;
  /** ISO 8601, or `YYYY-MM-DD HH:MM:SS` in UTC. */
  timestamp: string;
  /** JSON of `ToolStep[]`. */
  steps_json: string | null;
  thinking: string | null;
  /** JSON of `TurnSegment[]`. */
  segments_json: string | null;
  duration_ms: number | null;
  /** JSON of `MessageDetails`. */
  details_json: string | null;
}

/** What a list of conversations shows; agents and crews go by the names under which they receive messages. */
export interface LatestMessages {
  /** Their newest words, without timelines. */
  latest: Record<string, MessageRow>;
  /** When the user last had an agent forget what was said before. */
  cleared: Record<string, string>;
}

/** What the page shows of a message besides its text. */
export interface MessageDetails {
  /** What the user wrote, where the agent was given more than that. */
  text?: string;
  quote?: Quote;
  attachments?: Attachment[];
  /** The task that the user's message became. */
  taskId?: string;
  /** The message waits for its turn, or was given up before that came. */
  state?: 'waiting' | 'dropped';
  /** Where a message comes from that a chat platform brought. */
  origin?: MessageOrigin;
  /** When the turn began whose reply this is, or the user said this to a crew: there it stands in the chat. */
  startedAt?: string;
  /** Why the reply ends where it does, unless it is finished. */
  end?: ReplyEnd;
  failure?: NamedFailure;
  /** What the job was called whose step the agent has worked on. */
  jobTitle?: string;
}

/** What the page has done in a conversation, so that it stands there again after a reload. */
export type ChatNote =
  | { type: 'context-cleared' }
  | { type: 'context-compacted'; summary: string }
  /** From a plan that the user has agreed to. */
  | { type: 'job-started'; jobId: string; title?: string; stepCount: number; offered?: string }
  /** An agent has proposed it. */
  | { type: 'card-saved'; name: string; isNew: boolean; offered: string };

/** A reply that is still being written. */
export interface RunningReply {
  taskId: string;
  agentId: string;
  crewId: string | null;
  /** The job whose step it works on. */
  jobId?: string | null;
  startedAt: string;
  /** Empty while the agent has not said anything. */
  segments: TurnSegment[];
}

export type ReplyEnd =
  | 'error'
  /** The user stopped it, */
  | 'cancelled'
  /** went on to another question, */
  | 'interrupted'
  /** or the backend ended in the middle. */
  | 'cut-off'
  /** The model had no room left to go on, */
  | 'length'
  /** its vendor held the answer back, */
  | 'filtered'
  /** or it said nothing at all. */
  | 'empty';

/** A message that the user's own message answers. */
export interface Quote {
  senderName: string;
  text: string;
}

/** A file that the user sent along. */
export interface Attachment {
  /** On this computer. */
  path: string;
  /** As the user knows it. */
  name: string;
  isImage: boolean;
}

/** A failure that the page has words of its own for. */
export interface NamedFailure {
  code?: string;
  /** What the words mention. */
  details?: Record<string, unknown>;
}

/** One tool call in the record of a finished turn. */
export interface ToolStep {
  kind: 'tool';
  name: string;
  /** The arguments as JSON text. */
  params: string;
  /** At most its first 2000 characters. */
  result: string;
  ms: number;
  ok: boolean;
}

/** One element of a turn's timeline, in the order in which things happened. */
export type TurnSegment = TextSegment | ToolSegment | StatusSegment | NotificationSegment;

export interface TextSegment {
  type: 'text' | 'reasoning';
  text: string;
  /** Comes from a stream that broke off, and will be replaced when the model is asked again. */
  stale: boolean;
}

export interface ToolSegment {
  type: 'tool';
  name: string;
  /** Null while the arguments still stream. */
  params: Record<string, unknown> | null;
  /** Null until the tool has finished. */
  ms: number | null;
  ok: boolean;
  /** At most its first 2000 characters. */
  result: string | null;
  /** The model has named the tool, which has not started yet. */
  pending: boolean;
}

/** The model's stream broke off and is tried again. */
/** Why a model's answer is asked for again. */
export type RetryReason = 'connection' | 'refused' | 'unknownHost' | 'rateLimit' | 'serverError' | 'webPage';

export interface StatusSegment {
  type: 'status';
  /** Missing in chats from before it was kept. */
  reason?: RetryReason;
  attempt: number;
  maxAttempt: number;
  delayMs: number;
  pending: boolean;
  ok: boolean;
  ms: number | null;
}

/** A message that reached the running turn, or word of its tool budget. */
export interface NotificationSegment {
  type: 'notification';
  id: string;
  kind: NotificationKind;
  fromAgentId: string | null;
  fromName: string | null;
  text: string;
  /** What the model reads. */
  content: string;
  timestamp: string | null;
  /** The model has not read it yet. */
  pending: boolean;
  steps?: number | null;
  windowSize?: number | null;
  continuation?: LoopGuard;
}

export type NotificationKind =
  'agent_message' | 'trigger' | 'subagent' | 'budget_exhausted' | 'budget_renewed';

/** How often a turn had repeated its last tool call when it ended. */
export interface LoopGuard {
  lastCallHash?: string | null;
  repeatCount: number;
}

/** What a turn reports to `POST /api/agent/progress`. */
export type AgentProgressEvent = {
  [Type in ProgressType]: {
    taskId: string | null;
    /** The reporting agent, or the crew. */
    agentId: string;
    type: Type;
    data: ProgressData[Type];
    /** The job whose step the turn works on. */
    jobId: string | null;
  };
}[ProgressType];

export type ProgressType = keyof ProgressData;
export type TerminalType = 'complete' | 'error' | 'cancelled';

export interface ProgressData {
  agent_status: { status: AgentActivity; agentId?: string; crewId?: string };
  tool_started: { tool: string; params: string } & Speaker;
  tool_finished: { tool: string; result: string } & Speaker;
  tool_error: { tool: string; result: string } & Speaker;
  subagent_progress: SubagentProgress & { agentId: string; crewId: string | null };
  complete: CompleteData;
  error: {
    response: string;
    message: string;
    segments: TurnSegment[] | null;
    durationMs?: number;
  } & NamedFailure;
  /** A task that was cancelled before its turn began has only the message. */
  cancelled: {
    message: string;
    response?: string;
    segments?: TurnSegment[] | null;
    durationMs?: number;
    /** A newer message took its place; otherwise the user stopped it. */
    interrupted?: boolean;
    /** The program ended. */
    isCutOff?: boolean;
  };
  crew_started: { crewName: string; taskCount?: number; userInput?: string; silent?: boolean };
  crew_orchestrating: { agentId: string; agentName: string; crewId: string };
  crew_step_started: CrewStep;
  crew_step_completed: CrewStep;
  crew_step_failed: { agentId: string; agentName: string } & CrewFailure;
  crew_completed: { crewName: string; result?: string; silent?: boolean };
  crew_error: CrewFailure;
  crew_job_created: {
    jobId: string;
    stepsCount: number;
    mode: 'new' | 'reuse';
    sourceJobId: string | null;
    crewId: string;
  };
}

export type CrewFailure = { error: string } & NamedFailure;

export type AgentActivity =
  | 'busy'
  | 'idle'
  | 'compacting_context'
  | 'compacting_intraturn'
  | 'compacting_reviewing'
  | 'compacting_done';

/** Set in crew runs, where several members speak in one task. */
interface Speaker {
  speakerId: string | null;
  crewId: string | null;
}

export interface SubagentProgress {
  id: string;
  status: 'running' | 'completed' | 'failed' | 'cancelled' | 'waiting' | 'joined';
  name?: string;
  step?: number;
  /** The tool that has just started. */
  tool?: string;
  /** How many are still at work while their parent waits. */
  count?: number;
}

export interface CompleteData {
  response: string;
  steps: ToolStep[];
  llmMs: number;
  llmCalls: number;
  durationMs: number;
  segments: TurnSegment[] | null;
  thinking?: string;
  /** The provider's word for the end, null when its stream ended without one. */
  finishReason?: string | null;
  turnReason?: string;
  /** Why the answer is not whole. */
  end?: ReplyEnd;
  /** Set when a crew member answers a task of its crew. */
  crewId?: string;
  stepIndex?: number;
}

export interface CrewStep {
  agentId: string;
  agentName: string;
  stepIndex?: number;
  stepTotal?: number;
  stepTitle?: string;
  taskDescription?: string;
  silent?: boolean;
  output?: string;
  /** The output is something that the member said in the discussion. */
  isManagerResponse?: boolean;
  steps?: ToolStep[];
  thinking?: string;
  durationMs?: number;
  /** Why the member stopped speaking before it had finished. */
  end?: ReplyEnd;
}

/** The live event `agent_progress`. */
export type LiveProgress = RelayedProgress | StreamedProgress;

/** A reported event on its way to the clients. */
export type RelayedProgress = {
  [Type in ProgressType]: {
    taskId: string | null;
    agentId: string | null;
    type: Type;
    data: ProgressData[Type];
    timestamp: string;
    workflowJobId: string | null;
    crewId: string | null;
    /** The app whose page the agent answers; this is for that page alone. */
    appId?: string;
  };
}[ProgressType];

/** The turn's text so far; each event carries all of it, so that only the newest counts. */
export type StreamedProgress = {
  taskId: string;
  /** In crew runs the member who speaks. */
  agentId: string;
  crewId: string | null;
  appId?: string;
  timestamp: string;
} & (
  | { type: 'delta' | 'thinking_delta'; data: { text: string; agentName: string | null } }
  | { type: 'segments'; data: { segments: TurnSegment[]; agentName: string | null } }
);

/** The other live events of conversations, by name. */
export interface ChatEvents {
  agent_progress: LiveProgress;
  agent_status: { agentId: string | null; status: AgentActivity; timestamp: string };
  /** A card or notice that belongs into a chat, or what an outside agent framework sends. */
  agent_message: AgentMessage;
  connector_message: ConnectorMessage;
  message_sent: { messageId: string; agentId: string; content: unknown };
  log: {
    id: string;
    type: string;
    from: string;
    to: string;
    content: unknown;
    timestamp: string;
    jobId?: string;
    details?: MessageDetails;
  };
  /** The model gateway can't be used, and the model is called directly. */
  llm_proxy_degraded: { model: string };
}

/** A card, a notice, or whatever an outside agent framework calls a message. */
export interface AgentMessage extends Partial<Omit<ChatCard, 'content'>> {
  content?: unknown;
  taskId?: string;
  jobId?: string;
  /** The crew that the job was made in. */
  crewId?: string;
  /** The node of the business map that the turn works for. */
  nodeId?: string;
  /** The agent who has something to tell the user, in a notice. */
  agentId?: string;
}

/** A message that a chat platform brought for an agent. */
export interface ConnectorMessage {
  messageId: string;
  connector?: string;
  to?: string;
  content?: string;
  timestamp?: string;
  details?: MessageDetails;
}

/** A message between agents, or from a trigger, as the chat shows it. */
export interface ChatCard {
  id: string;
  type: string;
  from: string;
  to: string;
  content: string;
  timestamp: string;
}

/** The body of `POST /api/message/send`. */
export interface SendMessageBody {
  agentId: string;
  content: string;
  type?: string;
  history?: HistoryItem[];
  /** Pictures on this computer that the agent looks at. */
  imagePaths?: string[];
  /** What the chat shows of the message, where that isn't its content. */
  shown?: Pick<MessageDetails, 'text' | 'quote' | 'attachments' | 'startedAt' | 'taskId'>;
  /** False lets the running turn end first; otherwise it is interrupted. */
  preempt?: boolean;
  /** `p2p-` and the agent id exactly as sent. */
  chatSessionId?: string | null;
  /** Only what came after this moment counts as the conversation. */
  contextResetAt?: string | null;
  jobId?: string | null;
  executionId?: string | null;
  nodeId?: string | null;
}

/** An earlier message that the caller hands over with a new one. */
export interface HistoryItem {
  role: 'user' | 'assistant';
  content?: string | null;
  steps?: Partial<ToolStep>[] | null;
  segments?: TurnSegment[] | null;
  thinking?: string | null;
}

/** What a message is answered with once it is accepted; the reply itself comes as live events. */
export interface Acceptance {
  success: true;
  status: 'processing';
  taskId: string;
  /** `intra`: taken by the running turn of that task; `inter`: a turn of its own. */
  deliveryMode: 'intra' | 'inter';
  deliveryId: string | null;
}

/** What a message to a crew is answered with; `completed` when it only asked to pause the discussion. */
export interface CrewAcceptance {
  success: true;
  status: 'processing' | 'completed';
  taskId: string;
}

/** An entry of `GET /api/agents`. */
export interface ChatAgent {
  /** The adapter's name, a colon and the bare agent id. */
  id: string;
  name: string;
  role: string;
  status: string;
  connected: boolean;
  adapter: string;
  department: string;
}
