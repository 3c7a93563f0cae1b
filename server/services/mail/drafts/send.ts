/*
 * Turns a draft into an outbox item and has it sent, or reports what an earlier attempt has led
 * to. Requests go through `draftSends` under the draft's id, and each one reads draft and history
 * afresh when its turn comes. The history decides first; a new item is built from the draft only
 * if there was no attempt or the newest has failed.
 */
import { t } from '../../../i18n/index.ts';
import type { MailOutboxItem, MailSender } from '../../../shared/records/mail.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { accountRow } from '../accounts/accountRow.ts';
import type { DraftRow, OutboxRow, StoredAttachment } from '../database/rows.ts';
import { publicItem } from '../outbox/publicItem.ts';
import { storedList } from '../storedList.ts';
import type { MailService } from '../types.ts';
import { cleanupUploads, uploadIds } from '../uploads.ts';
import { readAttachments } from './attachments.ts';
import { contentOf } from './content.ts';
import { findHistory } from './history.ts';
import { outgoingBody } from './outgoing.ts';

/** Sends a draft at most once, however often it is asked to: what became of earlier attempts decides. */
export async function sendDraft(
  mail: MailService,
  draftId: string,
  caller: MailSender = 'user',
): Promise<MailOutboxItem> {
  // Checked before the request joins the others, so a refused agent never makes the draft look
  // busy to `standingOf`.
  if (caller === 'agent') checkAgent(mail, draftId);
  return publicItem(await mail.draftSends.run(draftId, () => sendInLine(mail, draftId)));
}

function checkAgent({ store }: MailService, draftId: string): void {
  // A draft may be gone while its outbox rows remain; the newest of them then tells the account,
  // and an agent can still ask again.
  const accountId = findDraft({ store }, draftId)?.account_id ?? findHistory(store, draftId)[0]?.account_id;
  if (!accountId) throw new Refusal(404, t('mail.draft.notFound'));
  const account = accountRow(store, accountId);
  if (account.enabled !== 1) throw new Refusal(400, t('mail.agent.disabled'));
  if (account.agent_read !== 1) throw new Refusal(400, t('mail.agent.closedForSending'));
}

async function sendInLine(mail: MailService, draftId: string): Promise<OutboxRow> {
  const { store, outbox } = mail;
  const draft = findDraft(mail, draftId);
  const history = findHistory(store, draftId);
  const [newest] = history;
  const uploads = draft ? uploadIds(draft) : [];

  // Looks through the whole history, not just the newest row, and comes before the other cases:
  // where one attempt may have arrived, another could deliver the mail twice.
  const uncertain = history.find(({ status }) => status === 'uncertain');
  if (uncertain) throw blocked(uncertain, t('mail.draft.uncertain'));
  const sent = history.find(({ status }) => status === 'sent');
  // A repeated request ends here with the item that was sent, and nothing goes out again.
  if (sent) {
    cleanupUploads(store, uploads);
    return sent;
  }
  if (newest?.status === 'sending') throw blocked(newest, t('mail.outbox.sending'));
  // Without a draft there is no content to build from, so the newest attempt is retried as the
  // outbox holds it.
  if (!draft) {
    if (!newest) throw new Refusal(404, t('mail.draft.notFound'));
    return outbox.retry(newest.id);
  }
  // A queued item is sent as it is. After a failure, or without any attempt, the draft is read
  // anew, so corrections made since then go along.
  const item =
    newest?.status === 'queued' ? await outbox.send(newest.id) : await sendAnew(mail, draft, newest);
  // Not reached when sending throws, so the files are still there for the next attempt.
  cleanupUploads(store, uploads);
  return item;
}

/** Sends what the draft says now, under the identity of the attempt that has failed, if there was one. */
async function sendAnew(
  { store, outbox }: MailService,
  draft: DraftRow,
  existing: OutboxRow | undefined,
): Promise<OutboxRow> {
  const content = contentOf(draft);
  const { to, cc, bcc, subject, forwarded, inReplyTo, references } = content;
  const { text, html } = outgoingBody(content);
  const carried = storedList<StoredAttachment>(draft.attachments_json);
  const attachments = await readAttachments(store, carried, forwarded);
  // `version` is the same `updated_at` that `saveDraft` compares with `replaces`.
  const { id } = await outbox.enqueue({
    account: accountRow(store, draft.account_id),
    draft: {
      id: draft.id,
      version: draft.updated_at,
      subject,
      textBody: text,
      htmlBody: html,
      inReplyTo,
      references,
    },
    to,
    cc,
    bcc,
    attachments,
    existing,
  });
  try {
    return await outbox.send(id);
  } catch (error) {
    // The item exists by now, so a refusal is passed on with its id added to the details. Other
    // errors go through untouched.
    if (!(error instanceof Refusal)) throw error;
    throw new Refusal(error.status, error.message, { details: { ...error.details, outboxId: id } });
  }
}

const blocked = ({ id: outboxId, status: outboxStatus }: OutboxRow, reason: string): Refusal =>
  new Refusal(409, reason, { details: { outboxId, outboxStatus } });

function findDraft({ store }: Pick<MailService, 'store'>, draftId: string): DraftRow | undefined {
  return store.get<DraftRow>('SELECT * FROM mail_drafts WHERE id = ?', draftId);
}
