import { runTransaction } from '../../models/db.ts';
import { dropWaitingMessages } from '../../models/messageLog.ts';
import { storeCutReplies } from '../turns/index.ts';
import { restoreConversations } from './plainChat.ts';

/** Brings the chats to rest in whose middle the backend was killed. */
export function reconcileChats(): void {
  runTransaction(() => {
    dropWaitingMessages();
    restoreConversations(storeCutReplies());
  });
}
