/*
 * Keeps drafts in `mail_drafts` and hands them out as `MailDraft`. A save starts from a base,
 * which is the stored draft or what the answered message suggests, lays the input over it, writes
 * the row and reads it again. Changes and deletions first ask the outbox history, so a draft whose
 * sending is pending or unclear stays as it is. `updated_at` doubles as the version by which a
 * save notices that another one came first. Uploads are cleaned up after the row has been written
 * or removed.
 */
import { broadcast } from '../../../events/sse.ts';
import { t } from '../../../i18n/index.ts';
import type { DraftMode, MailDraft, MailDraftInput, MailSender } from '../../../shared/records/mail.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { draftIdOf } from '../../../shared/rules/draftId.ts';
import { escapeHtml } from '../../../shared/rules/text/escapeHtml.ts';
import { accountRow } from '../accounts/accountRow.ts';
import { openAccount } from '../agentAccess.ts';
import type { MailDatabase } from '../database/index.ts';
import type { AccountRow, DraftRow, StoredAttachment } from '../database/rows.ts';
import { isLocalId, newId } from '../ids.ts';
import { storedList } from '../storedList.ts';
import type { MailService } from '../types.ts';
import { cleanupUploads, uploadIds } from '../uploads.ts';
import { answerTo } from './answer.ts';
import { normalizeAttachments } from './attachments.ts';
import { contentOf, type DraftContent, EMPTY_CONTENT, MAX_TEXT_LENGTH } from './content.ts';
import { findHistory, refuseOnItsWay, standingOf } from './history.ts';
import { readRecipients } from './recipients.ts';

export { sendDraft } from './send.ts';

/**
 * The type `DraftMode` checks nothing at run time, so `saveDraft` compares with this list. The
 * compiler does not demand that it is complete: a mode missing here is refused.
 */
const MODES: DraftMode[] = ['new', 'reply', 'replyAll', 'forward'];
const MAX_SUBJECT_LENGTH = 1000;

export function listDrafts(mail: MailService, accountId?: string): MailDraft[] {
  const { store } = mail;
  const rows = accountId
    ? store.all<DraftRow>(
        'SELECT * FROM mail_drafts WHERE account_id = ? ORDER BY updated_at DESC',
        accountId,
      )
    : store.all<DraftRow>('SELECT * FROM mail_drafts ORDER BY updated_at DESC');
  return rows.map(row => publicDraft(mail, row));
}

/** Makes a draft, or changes one; whatever the input leaves open stays, or follows from the answered message. */
export function saveDraft(mail: MailService, input: MailDraftInput, caller: MailSender = 'user'): MailDraft {
  const { store } = mail;
  const stored = input.id ? findDraft(store, input.id) : undefined;
  // If two windows hold the version of 10:00 and the first one saves at 10:01, the second still
  // sends `replaces` with 10:00 and is refused instead of overwriting. Input without `replaces`
  // skips this comparison.
  if (stored && input.replaces && input.replaces !== stored.updated_at) {
    throw draftChanged();
  }
  const account = accountOf(mail, input.accountId ?? stored?.account_id, stored, caller);
  if (stored) refuseOnItsWay(mail, stored.id);
  const mode = input.mode ?? stored?.mode ?? 'new';
  if (!MODES.includes(mode)) throw new Refusal(400, t('mail.draft.badMode'));

  const base = stored ? contentOf(stored) : beginningOf(store, account, mode, input, caller);
  const { text, html } = lettersOf(input, base);
  // Measured after `lettersOf` has added its note, so the note counts towards the limit. Text and
  // HTML each have to fit; their lengths are not added up.
  if (Math.max(text.length, html.length) > MAX_TEXT_LENGTH) throw new Refusal(400, t('mail.draft.tooLong'));
  // What a stored draft carries was checked when it was chosen, and is read again when it is sent.
  const attachments =
    stored && !input.attachments
      ? stored.attachments_json
      : JSON.stringify(
          normalizeAttachments(store, account.id, input.attachments ?? base.attachments, caller),
        );
  // With `??`, an empty list or an empty subject counts as given and clears the field, while a
  // missing one keeps the base. A subject of 1200 characters is cut to 1000, not refused. The
  // input can drop the forwarded mail with an empty string, but cannot replace it.
  const content = {
    to_json: JSON.stringify(readRecipients(input.to ?? base.to)),
    cc_json: JSON.stringify(readRecipients(input.cc ?? base.cc)),
    bcc_json: JSON.stringify(readRecipients(input.bcc ?? base.bcc)),
    subject: String(input.subject ?? base.subject).slice(0, MAX_SUBJECT_LENGTH),
    text_body: text,
    html_body: html,
    forwarded_html: input.forwarded === '' ? '' : base.forwarded,
    attachments_json: attachments,
    updated_at: new Date().toISOString(),
  };

  let draftId = stored?.id;
  if (draftId) store.update('mail_drafts', draftId, content);
  else {
    draftId = isLocalId(input.key) ? draftIdOf(input.key) : newId('draft');
    // The answer to an earlier request, which has made it, was lost, or that request is the later one to arrive.
    if (store.get('SELECT 1 FROM mail_drafts WHERE id = ?', draftId)) throw draftChanged();
    // Others have sent that one meanwhile, and this one would count as sent, too.
    if (findHistory(store, draftId).length > 0) draftId = newId('draft');
    // Account, mode and what ties the draft to its message are written here alone; an update
    // touches just the fields of `content`. A new draft starts with equal `created_at` and
    // `updated_at`.
    store.insert('mail_drafts', {
      id: draftId,
      account_id: account.id,
      mode,
      in_reply_to: base.inReplyTo,
      references_json: JSON.stringify(base.references),
      thread_id: base.threadId,
      ...content,
      created_by: caller,
      created_at: content.updated_at,
    });
  }
  // `stored` is the row as it was before the update, so its ids include files that this save has
  // dropped. By now the new attachment list is in the database.
  if (stored) cleanupUploads(store, uploadIds(stored));
  broadcast('mail_thread_updated', { accountId: account.id, draftId });
  return publicDraft(mail, findDraft(store, draftId));
}

/**
 * A function, not a constant: each refusal gets its own error, and its text is looked up when it
 * is thrown.
 */
const draftChanged = () => new Refusal(409, t('mail.draft.changed'), { code: 'DRAFT_CHANGED' });

/**
 * The row is read before it goes, because its upload ids are needed afterwards. Outbox rows stay,
 * so `findHistory` still finds earlier attempts by the id of the deleted draft.
 */
export function deleteDraft(mail: MailService, draftId: string): { deleted: true } {
  const { store } = mail;
  const draft = findDraft(store, draftId);
  refuseOnItsWay(mail, draftId);
  store.run('DELETE FROM mail_drafts WHERE id = ?', draftId);
  cleanupUploads(store, uploadIds(draft));
  return { deleted: true };
}

/**
 * Throws where its namesake in `send.ts` returns undefined: here a missing draft ends the request,
 * while there the outbox may still know what became of it.
 */
function findDraft(store: MailDatabase, draftId: string): DraftRow {
  const draft = store.get<DraftRow>('SELECT * FROM mail_drafts WHERE id = ?', draftId);
  if (!draft) throw new Refusal(404, t('mail.draft.notFound'));
  return draft;
}

/** The account that a draft is written for; agents write only for those that are open to them. */
function accountOf(
  mail: MailService,
  accountId: string | undefined,
  stored: DraftRow | undefined,
  caller: MailSender,
): AccountRow {
  if (caller === 'user') return accountRow(mail.store, accountId);
  const account = openAccount(mail, String(accountId));
  // An agent may name another account that is open to it. Without this comparison, naming account
  // B would let it change a draft of account A.
  if (stored && stored.account_id !== account.id) throw new Refusal(400, t('mail.agent.noDraft'));
  return account;
}

function beginningOf(
  store: MailDatabase,
  account: AccountRow,
  mode: DraftMode,
  input: MailDraftInput,
  author: MailSender,
): DraftContent {
  // An answer without a message id starts as empty as a new mail, and a message id given with mode
  // `new` is ignored.
  return input.messageId && mode !== 'new' ? answerTo(store, account, mode, input, author) : EMPTY_CONTENT;
}

/** Whoever writes a text of their own above a forwarded mail leaves unsaid which files don't go with it. */
function lettersOf(input: MailDraftInput, { text, html, leftOut }: DraftContent) {
  const note = leftOut && `\n\n${leftOut}`;
  // An empty string is an input of its own, not a missing one: empty `text` leaves just the note,
  // and empty `html` stays empty instead of falling back to the base. With `<p>Hi</p>` and a note,
  // the HTML becomes `<p>Hi</p>` followed by the note in a paragraph, escaped because it is plain
  // text.
  return {
    text: typeof input.text === 'string' ? input.text + note : text,
    html: input.html ? input.html + (leftOut && `<p>${escapeHtml(leftOut)}</p>`) : (input.html ?? html),
  };
}

/**
 * `kind` is taken off each attachment, and `forwarded` appears just when there is something in it.
 * `standingOf` queries the outbox, so a list of 50 drafts costs 50 further queries.
 */
function publicDraft(mail: MailService, row: DraftRow): MailDraft {
  const { to, cc, bcc, subject, text, html, forwarded, inReplyTo, threadId } = contentOf(row);
  return {
    id: row.id,
    accountId: row.account_id,
    mode: row.mode,
    messageId: inReplyTo,
    threadId,
    to,
    cc,
    bcc,
    subject,
    text,
    html,
    ...(forwarded && { forwarded }),
    attachments: storedList<StoredAttachment>(row.attachments_json).map(({ kind: _kind, ...rest }) => rest),
    createdBy: row.created_by,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    ...standingOf(mail, row.id),
  };
}
