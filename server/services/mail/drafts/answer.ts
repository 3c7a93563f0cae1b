/*
 * Builds the first content of a draft that replies to or forwards a stored mail. The mail is
 * looked up within the account; its people, quoted text and thread headers come from the helpers
 * and the row, and a forward also takes along its files. What finds no room among the files is
 * named in leftOut, which goes into the quoted text as well as into the result.
 */
import { t } from '../../../i18n/index.ts';
import type { DraftMode, MailDraftInput, MailMessage, MailSender } from '../../../shared/records/mail.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { inlinePictures } from '../../../shared/rules/text/inlinePictures.ts';
import type { MailDatabase } from '../database/index.ts';
import type { AccountRow } from '../database/rows.ts';
import { findMessage } from '../messages/findMessage.ts';
import { readMessages } from '../messages/read.ts';
import { storedList } from '../storedList.ts';
import { MAX_ATTACHMENTS } from './attachments.ts';
import type { DraftContent } from './content.ts';
import { quote } from './quote.ts';
import { defaultRecipients } from './recipients.ts';

/** What a new draft begins with that answers or forwards a message. */
export function answerTo(
  store: MailDatabase,
  account: AccountRow,
  mode: DraftMode,
  { messageId, attachments: chosen }: MailDraftInput,
  author: MailSender,
): DraftContent {
  // A missing messageId becomes the text 'undefined' here, and a mail that isn't found ends in a
  // refusal with status 400.
  const row = findMessage(store, account.id, String(messageId));
  if (!row) throw new Refusal(400, t('mail.draft.noOriginal'));
  const [message] = readMessages(store, [row]);
  const own = store.all<AccountRow>('SELECT email FROM mail_accounts').map(({ email }) => email);
  const isForward = mode === 'forward';
  // Takes off one prefix, so that it doesn't pile up: 'Re: Plan' becomes 'Plan', then 'Re: Plan'
  // or 'Fwd: Plan'.
  const subject = row.subject.replace(/^(?:re|fwd):\s*/i, '');
  // The answered mail comes last, after those it refers to itself. Its id may be null and is
  // filtered out below.
  const references = [...storedList<string>(row.references_json), row.rfc_message_id];
  // A list chosen by the caller, even an empty one, replaces the files of the mail.
  const { attachments, leftOut } = isForward && !chosen ? filesOf(message!) : NO_FILES;
  return {
    ...defaultRecipients(mode, message!, account.email, own),
    bcc: [],
    subject: `${isForward ? 'Fwd' : 'Re'}: ${subject}`,
    ...quote(mode, row, author, leftOut),
    html: '',
    attachments,
    inReplyTo: row.rfc_message_id,
    references: references.filter(id => id !== null),
    threadId: row.thread_id,
    leftOut,
  };
}

const NO_FILES = { attachments: [], leftOut: '' };

/** What goes with a forwarded message. Where there are too many files, the pictures of its text have no room first. */
function filesOf({ html, attachments }: MailMessage): Pick<DraftContent, 'attachments' | 'leftOut'> {
  const stored = attachments.filter(({ available }) => available);
  const pictures = new Set(inlinePictures(html, stored));
  // The cut takes from the end, so the pictures stand last. With 18 documents and 3 pictures, 20
  // places hold all documents and 2 pictures.
  const byWeight = [...stored.filter(file => !pictures.has(file)), ...pictures];
  const carried = new Set(byWeight.slice(0, MAX_ATTACHMENTS));
  // Starts from all attachments and not just the available ones, so files that were never stored
  // are named too. Equal names appear once.
  const names = new Set(attachments.filter(file => !carried.has(file)).map(({ filename }) => filename));
  return {
    attachments: stored.filter(file => carried.has(file)).map(({ id }) => ({ attachmentId: id })),
    leftOut: names.size > 0 ? t('mail.draft.notAttached', { names: [...names].join(', ') }) : '',
  };
}
