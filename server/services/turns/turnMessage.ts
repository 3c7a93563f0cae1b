import type { InboxMessage } from '../../runtime/turn/types.ts';
import type { Acceptance, ChatCard, HistoryItem } from '../../shared/records/chat.ts';

/** What reaches an agent: the user's words, a colleague's, a trigger's, or a step of a job. */
export interface TurnMessage extends InboxMessage {
  /** Where it comes from; absent for steps of a job. */
  type?: string;
  /** Earlier conversation, for turns whose agent doesn't remember it by itself. */
  history?: HistoryItem[];
  /** Files on this computer that are shown to the model. */
  imagePaths?: string[];
  /** The job whose step this is. Such a turn is never interrupted by other messages. */
  jobId?: string | null;
  executionId?: string | null;
  nodeId?: string | null;
  /** A chat with the user, whose history the backend keeps. */
  turnKind?: 'plain_chat';
  /** The app whose page talks to the agent. */
  appId?: string;
  /** False lets the running turn end first; otherwise it is interrupted. */
  preempt?: boolean;
  /** Somebody outside waits for the answer, so that the user's own messages don't interrupt it. */
  isAwaited?: boolean;
  /** `intra` offers the message to the running turn before it becomes a turn of its own. */
  deliveryMode?: 'intra' | 'inter';
  deliveryId?: string;
  /** The turn of this trigger takes in messages that arrive while it runs. */
  acceptIntra?: boolean;
  /** The message's own card in the chat; it is stored once, when the message becomes a turn. */
  inter?: ChatCard & { persisted?: boolean };
  chatSessionId?: string | null;
  /** The id of the user's message in the history. */
  messageId?: string;
  contextResetAt?: string | null;
  /** Stores the message before anybody acts on it. What it throws refuses the message. */
  keep?: (taskId: string) => void;
  /** Called once, before `send` returns. */
  onAccepted?: (acceptance: Acceptance) => void;
  /**
   * Called when the turn begins, where what the agent is told may change while it waits; answers that, or null when there is
   * nothing to do any more.
   */
  begin?: (taskId: string) => string | null;
  /** Called when a running turn has read the message, and before it goes on. */
  onRead?: () => void;
  /** Called when the running turn had taken the message but ended without reading it. */
  onIntraFallback?: (acceptance: Acceptance) => void;
}

/** Whether the turn works for a job, an execution or a node instead of somebody who talks to the agent. */
export function isWork({ jobId, executionId, nodeId }: TurnMessage): boolean {
  return Boolean(jobId || executionId || nodeId);
}

/** Another agent has written it, or a sub-agent reports. */
export function isFromAgent({ type }: TurnMessage): boolean {
  return type === 'agent_msg' || type === 'subagent_result';
}

export function isPlainChat(message: TurnMessage): boolean {
  return message.turnKind === 'plain_chat' && !isWork(message);
}
