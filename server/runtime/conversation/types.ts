/** A stored conversation, from its last reset on. */
export interface ConversationScope {
  agentId: string;
  resetAt?: string | null;
}
