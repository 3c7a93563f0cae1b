import { createHash } from 'node:crypto';
import { inlinePictures } from '../../../shared/rules/text/inlinePictures.ts';
import type { MailDatabase } from '../database/index.ts';
import { idOf } from '../ids.ts';
import type { MessageRecord } from '../mime/parse.ts';
import { marksOf, type ServerCopy } from './messages.ts';

/** The same content is the same message, wherever it lies. */
export const messageKeyOf = (source: Buffer): string =>
  `sha256:${createHash('sha256').update(source).digest('hex')}`;

/** Stores a message that the account doesn't have yet, with its attachments. */
export function insertMessage(
  store: MailDatabase,
  accountId: string,
  record: MessageRecord,
  copy: ServerCopy,
): string {
  const id = idOf('msg', accountId, record.messageKey);
  const now = new Date().toISOString();
  store.transaction(() => {
    store.insert('mail_messages', {
      id,
      account_id: accountId,
      message_key: record.messageKey,
      // The thread that it would begin. Finding another one later then replaces text of the same length, which
      // spares the bodies.
      thread_id: idOf('thread', accountId, record.messageKey),
      ...contentOf(record),
      size: copy.size,
      ...marksOf(copy.flags),
      created_at: now,
      updated_at: now,
    });
    insertAttachments(store, id, record, now);
  });
  return id;
}

/** Stores what a better reading of a known message has given. */
export function rewriteMessage(store: MailDatabase, messageId: string, record: MessageRecord): void {
  const now = new Date().toISOString();
  store.transaction(() => {
    store.update('mail_messages', messageId, { ...contentOf(record), updated_at: now });
    store.run('DELETE FROM mail_attachments WHERE message_id = ?', messageId);
    insertAttachments(store, messageId, record, now);
  });
}

function contentOf(record: MessageRecord) {
  return {
    rfc_message_id: record.rfcMessageId,
    in_reply_to: record.inReplyTo,
    references_json: JSON.stringify(record.references),
    subject: record.subject,
    normalized_subject: record.normalizedSubject,
    from_json: JSON.stringify(record.from),
    to_json: JSON.stringify(record.to),
    cc_json: JSON.stringify(record.cc),
    bcc_json: JSON.stringify(record.bcc),
    reply_to_json: JSON.stringify(record.replyTo),
    addresses: record.addresses,
    message_date: record.date,
    snippet: record.snippet,
    text_body: record.textBody,
    html_body: record.htmlBody,
    body_truncated: Number(record.bodyTruncated),
    is_auto_reply: Number(record.isAutoReply),
    has_attachments: Number(hasFiles(record)),
  };
}

/** The logo below a letter is none: nearly every business mail would have one. */
function hasFiles({ htmlBody, attachments }: MessageRecord): boolean {
  const files = attachments.map(file => ({ ...file, available: file.storagePath !== null }));
  return inlinePictures(htmlBody, files).length < files.length;
}

function insertAttachments(
  store: MailDatabase,
  messageId: string,
  { attachments }: MessageRecord,
  now: string,
): void {
  for (const attachment of attachments) {
    store.insert('mail_attachments', {
      id: attachment.id,
      message_id: messageId,
      content_id: attachment.contentId,
      filename: attachment.filename,
      mime_type: attachment.mimeType,
      size: attachment.size,
      storage_path: attachment.storagePath,
      checksum: attachment.checksum,
      inline: Number(attachment.inline),
      omitted_reason: attachment.omittedReason,
      created_at: now,
    });
  }
}
