import { t } from '../../../i18n/index.ts';
import type { DraftMode, MailSender } from '../../../shared/records/mail.ts';
import { Refusal } from '../../../shared/refusal.ts';
import type { MailDatabase } from '../database/index.ts';
import type { AccountRow, AttachmentRow } from '../database/rows.ts';
import { findMessage } from '../messages/findMessage.ts';
import { storedList } from '../storedList.ts';
import type { DraftContent } from './content.ts';
import { quote } from './quote.ts';
import { defaultRecipients } from './recipients.ts';

/** What a new draft begins with that answers or forwards a message. */
export function answerTo(
  store: MailDatabase,
  account: AccountRow,
  mode: DraftMode,
  messageId: string,
  author: MailSender,
): DraftContent {
  const message = findMessage(store, account.id, messageId);
  if (!message) throw new Refusal(400, t('mail.draft.noOriginal'));
  const isForward = mode === 'forward';
  const subject = message.subject.replace(/^(?:re|fwd):\s*/i, '');
  const references = [...storedList<string>(message.references_json), message.rfc_message_id];
  return {
    ...defaultRecipients(mode, message, account.email),
    bcc: [],
    subject: `${isForward ? 'Fwd' : 'Re'}: ${subject}`,
    ...quote(mode, message, author),
    html: '',
    attachments: isForward ? attachmentsOf(store, message.id) : [],
    inReplyTo: message.rfc_message_id,
    references: references.filter(id => id !== null),
    threadId: message.thread_id,
  };
}

function attachmentsOf(store: MailDatabase, messageId: string): DraftContent['attachments'] {
  return store
    .all<AttachmentRow>(
      'SELECT id FROM mail_attachments WHERE message_id = ? AND storage_path IS NOT NULL ORDER BY id',
      messageId,
    )
    .map(({ id }) => ({ attachmentId: id }));
}
