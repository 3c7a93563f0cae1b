import type { ModelStream, WireMessage } from '../llm/types.ts';
import type { RuntimeContext, SessionEvent } from '../session/types.ts';
import type { TurnOptions } from '../turn/types.ts';

/** A stored conversation, from its last reset on. */
export interface ConversationScope {
  agentId: string;
  resetAt?: string | null;
}

/** What keeps a plain chat inside the model's window from turn to turn. */
export interface ConversationProtocol {
  /** Compacts and reviews what is due before a request is built. */
  ensureContextReady: (
    ctx: RuntimeContext,
    sessionId: string,
    options: TurnOptions,
    llmStream: ModelStream,
    step: number,
  ) => Promise<{ ok: true } | { reason: 'cancelled' } | { reason: 'error'; error: Error }>;
  /** False when the conversation was compacted and must be reviewed before any tool runs. */
  isRunning: (scope: ConversationScope) => boolean;
  projectEvents: (scope: ConversationScope, events: SessionEvent[], contextLimit: number) => SessionEvent[];
  /** Throws when a request has lost what it must hold. */
  validateProjectedMessages: (
    scope: ConversationScope,
    events: SessionEvent[],
    messages: WireMessage[],
  ) => void;
}
