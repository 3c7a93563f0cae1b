import { emptyQueue, type QueueState } from '../delivery/records.ts';
import { type Dictionary, dictionary } from '../dictionary.ts';

/** What the host keeps of a chat; all times are those of the official tool. */
export interface WecomSession {
  id: string;
  name: string;
  type: string;
  lastMessageAt: string | null;
  /** What was said before is nobody's business here. */
  notBefore: string;
  /** The time of a message that the history doesn't have. */
  missingMessageAt?: string;
}

export interface WecomState extends QueueState {
  /**
   * The time of the last thing that was said before the bot was connected; empty when nothing was, and null until the
   * platform has been asked.
   */
  connectedAt: string | null;
  /** The agent to whom a chat has last spoken by name. */
  bindings: Dictionary<{ agentId: string; updatedAt: string }>;
  sessions: Dictionary<WecomSession>;
  /** What was sent and will come back in the history, where it looks like what people write. */
  outbound: { chatId: string; content: string; attemptedAt: string }[];
  /** What the bot may be called in each group, as its messages have shown; a single name in older files. */
  botNames: Dictionary<string | string[]>;
}

export const emptyState = (): WecomState => ({
  ...emptyQueue(),
  connectedAt: null,
  bindings: dictionary(),
  sessions: dictionary(),
  outbound: [],
  botNames: dictionary(),
});
