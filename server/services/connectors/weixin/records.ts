import type { HistoryItem } from '../../../shared/records/chat.ts';
import type { ConnectorAgents } from '../../../shared/records/connectors.ts';
import type { AgentReply } from '../agentReply.ts';
import { type Dictionary, dictionary } from '../dictionary.ts';
import type { RefusedAnswer } from '../refusedAnswers.ts';

/** Who speaks for the bot, as the login has told. */
export interface WeixinCredentials {
  /** It is in no answer, event, log or error. */
  token: string;
  ilink_bot_id: string;
  /** Who scanned the code. */
  ilink_user_id: string;
  baseUrl?: string;
}

/** A message as the service gives it; it is kept whole. */
export interface WeixinMessage {
  /** Text where it has too many digits for a number. */
  message_id: string | number;
  from_user_id: string;
  /** 1: somebody has written it. */
  message_type?: number;
  /** What a reply has to carry. */
  context_token?: string;
  item_list?: { type?: number; text_item?: { text?: string } }[];
  group_id?: string;
}

export interface WeixinSettings {
  enabled: boolean;
  agents: ConnectorAgents;
  /** Who may reach an agent; nobody named means the one who scanned the code. */
  allowFrom: string[];
  /** Who had scanned the code of the last login that has ended. */
  formerOwner?: string;
  pendingMaxAttempts: number;
  pendingMaxAgeHours: number;
  /** For the tool of the command line alone: where it finds the backend. */
  vantrelUrl?: string;
  apiKey?: string;
}

export const defaultSettings = (): WeixinSettings => ({
  enabled: false,
  agents: dictionary(),
  allowFrom: [],
  pendingMaxAttempts: 5,
  pendingMaxAgeHours: 24,
});

/** `calling`, `uncertain` and `rejected` without a task: nobody here knows what the agent has done. */
export type InvokeState = 'calling' | 'accepted' | 'uncertain' | 'rejected';

/** What an agent was asked, and how far that is. */
export interface WeixinTask {
  kind: 'agent';
  agentId: string;
  text: string;
  message: WeixinMessage;
  lane: string;
  history: HistoryItem[];
  taskId: string | null;
  invokeState: InvokeState;
  reply: AgentReply | string | null;
  sentClientIds: string[];
  historyCommitted: boolean;
}

/** A message in its lane: those of one contact to one agent take place one after another. */
export interface WeixinRecord extends RefusedAnswer {
  message: WeixinMessage;
  attempts: number;
  lastError: string | null;
  /** Only the user can say how it goes on. */
  blocked: boolean;
  lane: string;
  seq: number;
  queuedAt: string;
  nextRetryAt: string | null;
  /** Whom it is for, and what is asked. */
  agentId?: string;
  text?: string;
  /** What the connector itself answers, and what of that has gone out. */
  reply?: string;
  sentClientIds?: string[];
  recovered?: boolean;
  /** Whoever has asked hears when there is no answer; messages from before that was so would hear it long after. */
  expectsWord?: true;
  /** The reply says that there is no answer; the message itself is left to the user. */
  isNotice?: true;
}

export interface WeixinDeadLetter extends Partial<Omit<WeixinRecord, 'message'>> {
  message?: WeixinMessage;
  reason?: 'max_attempts' | 'max_age' | 'manual_review' | 'manual_discard';
  deadAt?: string;
  taskId?: string | null;
  invokeState?: InvokeState;
  /** It stays to keep its message from being answered again. */
  discarded?: boolean;
  discardedAt?: string;
  dismissedAt?: string;
}

export interface WeixinError {
  message: string;
  source?: 'poll' | 'lane' | 'pending' | 'deadLetter';
  at?: string;
  key?: string;
  lane?: string;
  deadLetter?: true;
  /** The code has to be scanned again. */
  isLoggedOut?: boolean;
}

export interface WeixinState {
  /** Up to where the service's messages are stored, */
  syncBuf: string;
  /** and those of which bot. */
  syncBotId: string | null;
  bindings: Dictionary<{ agentId: string }>;
  /** The newest token of each contact: older ones expire. */
  contexts: Dictionary<string>;
  histories: Dictionary<HistoryItem[]>;
  processed: string[];
  tasks: Dictionary<WeixinTask>;
  pending: Dictionary<WeixinRecord>;
  deadLetters: Dictionary<WeixinDeadLetter>;
  nextSeq: number;
  lastError: WeixinError | null;
}

export const emptyState = (): WeixinState => ({
  syncBuf: '',
  syncBotId: null,
  bindings: dictionary(),
  contexts: dictionary(),
  histories: dictionary(),
  processed: [],
  tasks: dictionary(),
  pending: dictionary(),
  deadLetters: dictionary(),
  nextSeq: 0,
  lastError: null,
});

/** Why no messages come; null while they do. Older files don't say where an error was. */
export const connectionFault = ({ lastError }: WeixinState): WeixinError | null =>
  lastError && (lastError.source ?? 'poll') === 'poll' ? lastError : null;

/** The messages that wait, without what is to be said about others. */
export const askedIn = ({ pending }: WeixinState): [string, WeixinRecord][] =>
  Object.entries(pending).filter(([, { isNotice }]) => !isNotice);

export const isVisible = ({ discarded, dismissedAt }: WeixinDeadLetter): boolean =>
  !discarded && !dismissedAt;
