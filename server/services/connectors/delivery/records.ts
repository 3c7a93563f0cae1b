import type { HistoryItem } from '../../../shared/records/chat.ts';
import type {
  MessageOrigin,
  QueueEntry,
  QueueStatus,
  QueueView,
} from '../../../shared/records/connectors.ts';
import { type Dictionary, dictionary } from '../dictionary.ts';
import type { RefusedAnswer } from '../refusedAnswers.ts';

/** A message that was taken from a platform, until its sender has the answer. */
export interface QueueRecord extends MessageOrigin, RefusedAnswer {
  agentId: string;
  text: string;
  status: QueueStatus;
  attempts: number;
  createdAt: string;
  lastError: string | null;
  taskId?: string;
  reply?: string;
  /** How many parts of a long reply have gone out. */
  sentParts?: number;
  /** It goes out before the answer to an earlier question. */
  overtakes?: boolean;
  /** Since when the platform may have the reply. */
  sendingSince?: string;
  /** How often it was begun to send the reply without a longer pause. */
  tries?: number;
  retryAt?: string;
  needsReconciliation?: boolean;
  /** Whoever has asked hears when there is no answer; messages from before that was so would hear it long after. */
  expectsWord?: true;
  /** This says why there is no answer; a message that an agent was asked is left to the user. */
  isNotice?: true;
  /** Each chat reads it once an hour at most. */
  isHint?: true;
  /** Since when the user doesn't want to see it any more. */
  dismissedAt?: string;
}

/** What the queue keeps in the state file of its connector. */
export interface QueueState {
  /** The keys of messages that are done with, oldest first. */
  processed: string[];
  pending: Dictionary<QueueRecord>;
  deadLetters: Dictionary<QueueRecord>;
  /** What each chat and agent have said to each other; the key is both ids. */
  histories: Dictionary<HistoryItem[]>;
  /** What each chat was told when no agent was meant, and until when it isn't told again. */
  hints: Dictionary<string>;
}

export const emptyQueue = (): QueueState => ({
  processed: [],
  pending: dictionary(),
  deadLetters: dictionary(),
  histories: dictionary(),
  hints: dictionary(),
});

export function newRecord(message: MessageOrigin & Pick<QueueRecord, 'agentId' | 'text'>): QueueRecord {
  return {
    ...message,
    status: 'queued',
    attempts: 0,
    createdAt: new Date().toISOString(),
    lastError: null,
    expectsWord: true,
  };
}

/** The key of the notice about a message. Platforms tell it from the answer, which may still come; they take only short ones. */
export const noticeKey = (key: string) => `${key}:no`;

/** Where a message came from; the answer goes there, too. */
export const originOf = ({
  senderId,
  senderName,
  chatId,
  chatName,
  isGroup,
}: MessageOrigin): MessageOrigin => ({
  senderId,
  ...(senderName && { senderName }),
  chatId,
  ...(chatName && { chatName }),
  ...(isGroup && { isGroup }),
});

/** Where a record goes on: what has been reached is never done again. */
export function resumeStatus({ reply, taskId }: QueueRecord): QueueStatus {
  if (reply) return 'sending';
  return taskId ? 'waiting' : 'queued';
}

const visible = ({ deadLetters }: QueueState) =>
  Object.entries(deadLetters).filter(([, { dismissedAt }]) => !dismissedAt);

const asked = ({ pending }: QueueState) => Object.entries(pending).filter(([, { isNotice }]) => !isNotice);

export const countQueue = (state: QueueState) => ({
  pending: asked(state).length,
  deadLetters: visible(state).length,
});

export const viewQueue = (state: QueueState): QueueView => ({
  pending: asked(state).map(viewRecord),
  deadLetters: visible(state).map(viewRecord),
});

/** Hides all dead letters that the user sees; answers how many. They still keep their messages from coming again. */
export function dismissDeadLetters(state: QueueState): number {
  const dismissedAt = new Date().toISOString();
  const records = visible(state);
  for (const [, record] of records) record.dismissedAt = dismissedAt;
  return records.length;
}

function viewRecord([key, record]: [string, QueueRecord]): QueueEntry {
  const { agentId, taskId = null, reply, attempts, createdAt, lastError = null, text } = record;
  // With a reply it waits for the platform.
  const isWaiting = record.status === 'waiting' || record.status === 'queued';
  const status = reply && isWaiting ? 'sending' : record.status;
  const needsReconciliation = record.needsReconciliation === true;
  return {
    key,
    ...originOf(record),
    agentId,
    taskId,
    status,
    attempts,
    createdAt,
    lastError,
    needsReconciliation,
    isRetryable: true,
    text,
  };
}
