import { runTransaction } from '../../models/db.ts';
import { keepTrying } from '../../models/keepTrying.ts';
import { setMessageState } from '../../models/messageLog.ts';
import { saveRunningReply } from '../../models/runningReplies.ts';
import { enterWaiting } from '../../runtime/conversation/index.ts';

/**
 * The turn of a message has come, or it was given up before; either way the agent has heard it from now on. A reply without
 * words takes the place of its waiting mark: from that, the next start knows of a question that a kill has left.
 */
export function takeUp(agentId: string, messageId: string, taskId: string, isGivenUp: boolean): void {
  const startedAt = new Date().toISOString();
  const store = () =>
    runTransaction(() => {
      enterWaiting(agentId, messageId);
      if (!isGivenUp) saveRunningReply({ taskId, agentId, crewId: null, startedAt, segments: [] });
      setMessageState(messageId, isGivenUp ? 'dropped' : null);
    });
  try {
    store();
  } catch (error) {
    // The turn fails, but its message doesn't wait any more.
    keepTrying(store);
    throw error;
  }
}
