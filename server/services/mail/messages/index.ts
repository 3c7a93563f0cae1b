/*
 * Answers requests about mail threads and records whether a message may load remote content.
 * Threads are listed and read through the helper, while the choice about remote content is written
 * straight to the store. A missing thread, a malformed choice and a message outside the given
 * account each end in a Refusal with a status and a translated text.
 */
import { t } from '../../../i18n/index.ts';
import type { MailThreadPage, MailThreadSummary, RemoteContent } from '../../../shared/records/mail.ts';
import { Refusal } from '../../../shared/refusal.ts';
import type { ThreadListRow } from '../search/findThreads.ts';
import { listThreads as findThreadPage, type ThreadQuery } from '../search/listThreads.ts';
import { storedList } from '../storedList.ts';
import type { MailService } from '../types.ts';

export async function listThreads({ helper }: MailService, query: ThreadQuery): Promise<MailThreadPage> {
  const { items, nextCursor } = await findThreadPage(helper, query);
  return { items: items.map(threadSummary), nextCursor };
}

/**
 * For the star and the attachments only a stored 1 counts as true, while isRead follows from an
 * unread count of exactly 0.
 */
function threadSummary(row: ThreadListRow): MailThreadSummary {
  return {
    id: row.id,
    accountId: row.account_id,
    messageId: row.latest_message_id,
    subject: row.subject || t('mail.thread.noSubject'),
    snippet: row.snippet,
    lastMessageAt: row.updated_at,
    messageCount: row.message_count,
    unreadCount: row.unread_count,
    isRead: row.unread_count === 0,
    isStarred: row.is_starred === 1,
    hasAttachments: row.has_attachments === 1,
    from: storedList(row.from_json),
    to: storedList(row.to_json),
    unfinished: row.unfinished,
  };
}

/**
 * A thread with all its messages, as the JSON of a `MailThread`. Reading marks nothing as read: that is an action,
 * which the server hears of too.
 */
export async function getThread({ helper }: MailService, threadId: string): Promise<Uint8Array> {
  const thread = await helper.readThread(threadId);
  if (!thread) throw new Refusal(404, t('mail.thread.notFound'));
  return thread;
}

/** Whether the page may load what a message shows from the network. */
export function setRemoteContentAllowed(
  { store }: MailService,
  { accountId, messageId, allowed }: { accountId: string; messageId: string; allowed: unknown },
): RemoteContent {
  // A string such as "false" has to stop here, since Number would make NaN of it.
  if (typeof allowed !== 'boolean') throw new Refusal(400, t('mail.message.badRemoteContent'));
  const { changes } = store.run(
    'UPDATE mail_messages SET remote_content_allowed = ? WHERE id = ? AND account_id = ?',
    Number(allowed),
    messageId,
    accountId,
  );
  // An UPDATE counts the rows it matches, even when the value stays the same, so repeating a
  // choice is no error.
  if (changes === 0) throw new Refusal(404, t('mail.message.notInAccount'));
  return { accountId, messageId, allowed };
}
