import { runTransaction } from '../../models/db.ts';
import { setMessageState } from '../../models/messageLog.ts';
import { enterWaiting } from '../../runtime/conversation/index.ts';
import type { MessageDetails } from '../../shared/records/chat.ts';

/** The turn of a message has come, or it was given up before; either way the agent has heard it from now on. */
export function takeUp(agentId: string, messageId: string, state: MessageDetails['state'] | null): void {
  runTransaction(() => {
    enterWaiting(agentId, messageId);
    setMessageState(messageId, state);
  });
}
