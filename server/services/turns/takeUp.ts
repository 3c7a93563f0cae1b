import { runTransaction } from '../../models/db.ts';
import { keepTrying } from '../../models/keepTrying.ts';
import { setMessageState } from '../../models/messageLog.ts';
import { saveRunningReply } from '../../models/runningReplies.ts';
import { enterWaiting, noteEnding } from '../../runtime/conversation/index.ts';
import { isPlainChat, type TurnMessage } from './turnMessage.ts';
import { PROGRAM_END } from './turnReport.ts';

/**
 * The turn of a message has come, or it was given up before; either way the agent has heard it from now on. A reply without
 * words takes the place of its waiting mark: from that, the next start knows of a question that a kill has left.
 */
export function takeUp(agentId: string, message: TurnMessage, taskId: string, signal: AbortSignal): void {
  const messageId = message.messageId!;
  const startedAt = new Date().toISOString();
  const isGivenUp = signal.aborted;
  const type = signal.reason === PROGRAM_END ? 'cut-off' : 'stopped';
  const store = () =>
    runTransaction(() => {
      enterWaiting(agentId, messageId);
      if (isGivenUp && isPlainChat(message)) noteEnding(messageId, { type, at: startedAt });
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
