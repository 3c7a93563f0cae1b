import type { LoopGuard, NotificationKind } from '../../shared/records/chat.ts';
import type { LlmUsage, ToolCall, WireMessage } from '../llm/types.ts';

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
  /** An instruction for the turn that wrote it; later turns of the conversation don't see it. */
  forTurnOnly?: true;
}

export interface UserMessage {
  type: 'user/message';
  /** The words as they were said. */
  content?: string;
  /**
   * What the model reads in front of the words, such as the time. It stays with the message, so that later requests
   * begin like this one; the chat, memories and searches know the words alone.
   */
  beside?: string;
  /** The newest row of the chat's history that the model knows since then. */
  chatRow?: number;
  /** The task that its turn was. */
  taskId?: string;
  ending?: WishEnding;
  /** Earlier releases have kept each picture as a data URL. */
  images?: (PictureFile | string)[];
}

/** A picture is read from its file for each request that carries it. */
export interface PictureFile {
  path: string;
  bytes: number;
  /** What tells the model of it where a request has no room for the picture. */
  mention: string;
}

/** Why a message of the user has no whole answer, unless the next one took its place. */
export interface WishEnding {
  /** `stopped` by the user, or taken back while it waited; the program ended; or one of the model's faults. */
  type: 'stopped' | 'cut-off' | 'error' | 'length' | 'filtered' | 'empty';
  at: string;
  /** What went wrong, */
  reason?: string;
  /** and what had been written of the answer, where the conversation doesn't hold it. */
  said?: string;
  /** Cut off in the middle: earlier releases have not noted when the turn of a message began. */
  isBegun?: true;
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

/** What the chat's timeline shows of something that reached a running turn. */
export interface TurnNotification {
  /** The delivery id, or for budget notices `budget-…-<task>-<steps>`. */
  id: string;
  kind: NotificationKind;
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
