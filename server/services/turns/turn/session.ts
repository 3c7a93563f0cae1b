import { append } from '../../../runtime/conversation/index.ts';
import type { NewSessionEvent, RuntimeContext } from '../../../runtime/session/types.ts';

/**
 * Everything the model sees is in the session's log, which starts anew with every turn. The returned function
 * drops it again: with its pictures it would stay in memory until the agent's next turn.
 */
export function fillSession(ctx: RuntimeContext, agentId: string, events: NewSessionEvent[]): () => void {
  ctx.sessions.setPersister();
  ctx.sessions.reset(agentId);
  for (const event of events) ctx.sessions.append(agentId, event);
  return () => ctx.sessions.reset(agentId);
}

/** Enters what happens from now on into the agent's conversation, until the returned function is called. */
export function keepEvents(ctx: RuntimeContext, agentId: string): () => void {
  ctx.sessions.setPersister((_, event) => {
    const { eventId, seq, timestamp, fidelity } = append(agentId, event);
    return { eventId, seq, timestamp, fidelity };
  });
  return () => ctx.sessions.setPersister();
}
