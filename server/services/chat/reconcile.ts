import { runTransaction } from '../../models/db.ts';
import { dropWaitingMessages } from '../../models/messageLog.ts';
import { restoreConversations } from './plainChat.ts';
import { storeCutReplies } from './streaming/runningReplies.ts';

/** Brings the chats to rest in whose middle the backend was killed. */
export function reconcileChats(): void {
  runTransaction(() => {
    dropWaitingMessages();
    restoreConversations(storeCutReplies());
  });
}
