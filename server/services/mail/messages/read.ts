/*
 * Builds threads and messages out of database rows. readThread fetches the rows of one thread in
 * order and hands them to readMessages, which gets folders and attachments for all of them with
 * one query each and joins them in memory. On the way, stored numbers become booleans and stored
 * lists go through storedList.
 */
import type {
  MailAttachment,
  MailMessage,
  MailMessageHead,
  MailThread,
} from '../../../shared/records/mail.ts';
import { unfinishedActions } from '../actions/unfinished.ts';
import type { AttachmentRow, FolderRow, MessageRow } from '../database/rows.ts';
import type { Statements } from '../database/statements.ts';
import { storedList } from '../storedList.ts';

/** A thread with its messages, the oldest first; a long one takes a while. */
export function readThread(db: Statements, threadId: string): MailThread | null {
  // The id settles the order of messages with the same date, so that it stays the same between
  // reads.
  const rows = db.all<MessageRow>(
    'SELECT * FROM mail_messages WHERE thread_id = ? ORDER BY message_date, id',
    threadId,
  );
  const [first] = rows;
  // A thread is known here only by its messages, so no rows means no thread.
  if (!first) return null;
  return {
    id: threadId,
    accountId: first.account_id,
    subject: first.subject,
    messages: readMessages(db, rows),
    unfinished: unfinishedActions(db).get(threadId),
  };
}

/** Messages as the page and agents know them, with where they lie and what is attached. */
export function readMessages(db: Statements, rows: MessageRow[]): MailMessage[] {
  // The ids travel as one JSON parameter, so the SQL stays the same for one message or thousands.
  // An empty list becomes [] and matches nothing.
  const ids = JSON.stringify(rows.map(({ id }) => id));
  // DISTINCT names a folder once even if the message has several places in it. Grouping keeps the
  // order by path.
  const folders = Map.groupBy(
    db.all<FolderRow & { message_id: string }>(
      `SELECT DISTINCT mf.message_id, f.id, f.path, f.name, f.special_use FROM mail_places mf
       JOIN mail_folders f ON f.id = mf.folder_id
       WHERE mf.message_id IN (SELECT value FROM json_each(?)) ORDER BY f.path`,
      ids,
    ),
    folder => folder.message_id,
  );
  const attachments = Map.groupBy(
    db.all<AttachmentRow>(
      'SELECT * FROM mail_attachments WHERE message_id IN (SELECT value FROM json_each(?)) ORDER BY id',
      ids,
    ),
    attachment => attachment.message_id,
  );
  // The result keeps the order and number of the rows; a message without folders or attachments
  // gets empty lists.
  return rows.map(row => ({
    ...headOf(row),
    text: row.text_body,
    html: row.html_body,
    bodyTruncated: row.body_truncated === 1,
    folders: (folders.get(row.id) ?? []).map(({ id, path, name, special_use: specialUse }) => ({
      id,
      path,
      name,
      specialUse,
    })),
    attachments: (attachments.get(row.id) ?? []).map(publicAttachment),
  }));
}

function headOf(row: MessageRow): Omit<MailMessageHead, 'folders' | 'attachments'> {
  return {
    id: row.id,
    accountId: row.account_id,
    messageId: row.rfc_message_id,
    threadId: row.thread_id,
    subject: row.subject,
    from: storedList(row.from_json),
    to: storedList(row.to_json),
    cc: storedList(row.cc_json),
    bcc: storedList(row.bcc_json),
    replyTo: storedList(row.reply_to_json),
    date: row.message_date,
    snippet: row.snippet,
    isRead: row.is_read === 1,
    isStarred: row.is_starred === 1,
    hasAttachments: row.has_attachments === 1,
    remoteContentAllowed: row.remote_content_allowed === 1,
  };
}

/**
 * The storage path stays inside; the page learns only whether there is one.
 */
function publicAttachment(row: AttachmentRow): MailAttachment {
  return {
    id: row.id,
    contentId: row.content_id,
    filename: row.filename,
    mimeType: row.mime_type,
    size: row.size,
    inline: row.inline === 1,
    omittedReason: row.omitted_reason,
    available: row.storage_path !== null,
  };
}
