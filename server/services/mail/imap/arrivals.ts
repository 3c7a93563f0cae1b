/*
 * Decides whether new mail in a folder is news, and broadcasts an event for a stored message.
 * `announceArrival` doesn't check the conditions itself, so `announcesArrivals` has to be asked
 * first.
 */
import { broadcast } from '../../../events/sse.ts';
import { accountRow } from '../accounts/accountRow.ts';
import type { MailDatabase } from '../database/index.ts';
import type { FolderRow, MessageRow } from '../database/rows.ts';
import { storedList } from '../storedList.ts';
import { isInbox } from './folders.ts';

/** Only what comes into an inbox that has been read before is news, and only where the user lets agents know. */
export function announcesArrivals(store: MailDatabase, folder: FolderRow): boolean {
  const { enabled, agent_read: isOpenToAgents } = accountRow(store, folder.account_id);
  // `restartFolder` sets `last_sync_at` back to null, so mail that is downloaded again after a
  // renumbering isn't announced as new.
  return folder.last_sync_at !== null && isInbox(folder) && enabled === 1 && isOpenToAgents === 1;
}

type Arrival = Pick<
  MessageRow,
  'subject' | 'from_json' | 'message_date' | 'has_attachments' | 'is_auto_reply'
> & { triggers_json: string | null };

export function announceArrival(store: MailDatabase, folder: FolderRow, messageId: string): void {
  // The subquery finds the outbox row with the same Message-ID, if there is one. A message without
  // such an id matches none, since NULL equals nothing in SQL.
  const message = store.get<Arrival>(
    `SELECT subject, from_json, message_date, has_attachments, is_auto_reply, (SELECT triggers_json FROM mail_outbox
      WHERE mail_outbox.rfc_message_id = mail_messages.rfc_message_id LIMIT 1) AS triggers_json
      FROM mail_messages WHERE id = ?`,
    messageId,
  );
  if (!message) return;
  const triggers = storedList<string>(message.triggers_json);
  // `isAutoReply` and `triggers` are left out of the event unless they apply.
  broadcast('mail_message_received', {
    accountId: folder.account_id,
    messageId,
    folderId: folder.id,
    subject: message.subject,
    from: storedList(message.from_json),
    date: message.message_date,
    hasAttachments: message.has_attachments === 1,
    ...(message.is_auto_reply === 1 && { isAutoReply: true }),
    ...(triggers.length > 0 && { triggers }),
  });
}
