import { append } from '../../runtime/conversation/index.ts';
import { prepareChat } from './turn/history.ts';
import { userEvent } from './turn/userEvent.ts';
import type { TurnMessage } from './turnMessage.ts';

/**
 * Enters an accepted message into the agent's conversation. One that has to wait is entered by its own turn,
 * or the turns before it would already read it. The turn enters it again under the same id, which changes
 * nothing, so a failure here costs nothing.
 */
export function recordPlainUser(
  agentId: string,
  message: Pick<TurnMessage, 'content' | 'imagePaths' | 'messageId' | 'contextResetAt'>,
  { startsAtOnce }: { startsAtOnce: boolean },
): void {
  try {
    prepareChat({ agentId, resetAt: message.contextResetAt ?? null }, message.messageId);
    if (startsAtOnce) append(agentId, userEvent(message));
  } catch (error) {
    console.error('[Messages API] Failed to record the conversation event:', (error as Error).message);
  }
}
