import { shallowReactive } from 'vue';
import type {
  Attachment,
  MessageDetails,
  Quote,
  ReplyEnd,
  SubagentProgress,
  ToolStep,
  TurnSegment,
} from '../../../server/shared/records/chat.ts';
import type { MessageOrigin } from '../../../server/shared/records/connectors.ts';

/** One conversation. Its fields change in place, and its messages are replaced by a longer list. */
export interface ChatSession {
  /** `p2p-` and the agent's full id, `crew-` and the crew's id, or `system-notifications`. */
  id: string;
  type: 'p2p' | 'crew' | 'system';
  name: string;
  /** The agent of a direct chat, with its adapter's name. */
  agentId: string;
  crewId: string;
  /** The members of a crew. */
  agentIds: string[];
  messages: ChatMessage[];
  unreadCount: number;
  /** When the backend told of the newest reply that was heard here. */
  toldUntil: string;
  /** When something last happened here, in milliseconds. */
  lastMessageTime: number;
  /** The user reads further up: nothing may go from there. */
  isReadUp: boolean;
  /** What was said last, while the history isn't loaded. */
  glimpse: { id?: string; text: string } | null;
  isHistoryLoaded: boolean;
  /** When the backend kept the newest row of the history that was read last; only of crews. */
  historyUntil: string;
  /** Why the history could not be read. */
  historyFailure: string;
  /** A message is on its way, or a turn under way. */
  isTyping: boolean;
  /** The task that the last message became, until it ends. */
  taskId: string | null;
  /** What hands over a message, or waits for a summary; the user can cancel it. */
  request: AbortController | null;
  /** Uploaded files that go with the next message. */
  files: Attachment[];
  /** Chosen files that are on their way to the backend, or wait until it is there. */
  uploads: File[];
  /** What the next message answers, once the user has wanted to send that. */
  quote: Quote | null;
  /** Those that leave one after another, each as soon as its files have arrived. Their texts begin what is in the composer. */
  finished: FinishedMessage[];
  /** Why the last message could not be sent; it is in the composer again. */
  refusal: string;
}

/** A message as it stood in the composer at Enter. */
export interface FinishedMessage {
  text: string;
  quote: Quote | null;
  files: Attachment[];
  /** Its files that hadn't arrived yet. */
  uploads: File[];
  /** Whether it interrupts what the agent is doing; crews don't ask. */
  preempt: boolean | undefined;
}

export interface ChatMessage {
  /** Stays the same while everything else may change. */
  key: number;
  /** The row in the history; missing while only this page knows the message. */
  id?: string;
  /** `user`, `system`, or the name of whoever speaks. */
  sender: string;
  /** The agent that speaks. */
  agentId?: string;
  /** The task that a reply answers, or that a message became. */
  taskId?: string;
  text: string;
  /** ISO 8601. */
  timestamp: string;
  /** When the backend last told of it, or kept it. */
  toldAt?: string;
  /** The reply still grows. */
  isStreaming?: boolean;
  /** It arrived while the page was open, and may propose something. */
  isNew?: boolean;
  /** Missing for what users say and agents reply. */
  kind?: 'agent_msg' | 'hook' | 'connector_message' | 'node_closeout' | 'notice';
  segments?: TurnSegment[];
  steps?: ToolStep[];
  thinking?: string;
  durationMs?: number;
  /** Files that the user sent along. */
  attachments?: Attachment[];
  quote?: Quote;
  /** The message waits for its turn, or was given up. */
  state?: MessageDetails['state'];
  /** Why a reply ends where it does, unless it is finished. */
  end?: ReplyEnd;
  /** From whom and to whom, between agents. */
  agentFrom?: string;
  agentTo?: string;
  /** The chat platform that brought the message, and from whom. */
  connectorType?: string;
  origin?: MessageOrigin;
  /** The node of the business map that the agent works for. */
  nodeId?: string;
  /** A job tells it of one of its steps. */
  isStepNews?: boolean;
  /** A notice that something went wrong. */
  isFailure?: boolean;
  /** The name of the plan or card that the user has taken, as it was proposed. */
  offered?: string;
  /** What a notice offers to do, and about which job. */
  action?: string;
  jobId?: string;
  /** What the job was called for which the agent has said this. */
  jobTitle?: string;
  /** The mini app to which that job belongs. */
  appId?: string;
  contextActivity?: 'compacting' | 'reviewing';
  subagents?: Map<string, SubagentProgress>;
  /** How many sub-agents the agent waits for. */
  awaitedSubagents?: number;
}

export const SYSTEM_SESSION_ID = 'system-notifications';

export function createSession(fields: Partial<ChatSession> & Pick<ChatSession, 'id' | 'type'>): ChatSession {
  return shallowReactive<ChatSession>({
    name: '',
    agentId: '',
    crewId: '',
    agentIds: [],
    messages: [],
    unreadCount: 0,
    toldUntil: '',
    lastMessageTime: 0,
    isReadUp: false,
    glimpse: null,
    isHistoryLoaded: false,
    historyUntil: '',
    historyFailure: '',
    isTyping: false,
    taskId: null,
    request: null,
    files: [],
    uploads: [],
    quote: null,
    finished: [],
    refusal: '',
    ...fields,
  });
}

/** Finished messages don't leave after all, from this one on: what they say stays in the composer. */
export function takeBack(session: ChatSession, from = 0): void {
  session.quote ??= session.finished.slice(from).findLast(message => message.quote)?.quote ?? null;
  session.finished = session.finished.slice(0, from);
}

let nextKey = 0;

/** Only the fields themselves are watched: what streams in replaces them whole. */
export function createMessage(
  fields: Partial<ChatMessage> & Pick<ChatMessage, 'sender' | 'text'>,
): ChatMessage {
  return shallowReactive({ key: nextKey++, timestamp: new Date().toISOString(), ...fields });
}

/** Whether something was told by then. After the clock was set back, nobody knows. */
export const wasToldBy = (until: string, toldAt: string): boolean =>
  toldAt <= until && Date.parse(until) <= Date.now();

/** Under which name a crew receives messages. */
export function addressOfCrew(crewId: string): string {
  return crewId.startsWith('crew-') ? crewId : `crew-${crewId}`;
}

/** Whether an agent said this, as its answer to a task. */
export function isReply({ sender, kind }: ChatMessage): boolean {
  return !kind && sender !== 'user' && sender !== 'system';
}

/** What an answer says in its timeline. */
export function textOf(segments: TurnSegment[] | null | undefined): string {
  return (segments ?? []).flatMap(segment => (segment.type === 'text' ? segment.text : [])).join('\n\n');
}

/** Another message may be on its way, or wait for its turn. */
export function endTyping(session: ChatSession, taskId: string | null = null): void {
  if (session.taskId && taskId && session.taskId !== taskId) return;
  session.taskId = null;
  session.isTyping = session.request !== null;
}
