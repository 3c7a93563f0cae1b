import { t } from '../../../i18n/index.ts';
import type { MailDraft } from '../../../shared/records/mail.ts';
import { Refusal } from '../../../shared/refusal.ts';
import type { MailDatabase } from '../database/index.ts';
import type { OutboxRow } from '../database/rows.ts';
import { OUTBOX_COLUMNS } from '../outbox/items.ts';
import type { MailService } from '../types.ts';

/** What was sent of a draft, or tried to, the newest first. */
export function findHistory(store: MailDatabase, draftId: string): OutboxRow[] {
  return store.all<OutboxRow>(
    `SELECT ${OUTBOX_COLUMNS} FROM mail_outbox WHERE draft_key = ? ORDER BY created_at DESC, rowid DESC`,
    draftId,
  );
}

type Standing = Pick<MailDraft, 'outboxStatus' | 'outboxError'>;

/** How far the last sending of a draft has come that is still there; nothing for one that was never sent. */
export function standingOf({ store, draftSends }: MailService, draftId: string): Standing {
  const [newest] = findHistory(store, draftId);
  const status = newest?.status;
  // Its message is still being put together.
  if (draftSends.isBusy(draftId) && (!status || status === 'failed')) return { outboxStatus: 'queued' };
  if (!status || status === 'sent') return {};
  return { outboxStatus: status, ...(newest.error && { outboxError: newest.error }) };
}

/**
 * Refuses to change a draft from the moment when it is sent until its fate is known: what was written meanwhile would
 * be taken for sent, and go with the draft.
 */
export function refuseOnItsWay(mail: MailService, draftId: string): void {
  const { outboxStatus } = standingOf(mail, draftId);
  if (!outboxStatus || outboxStatus === 'failed') return;
  const reason = t(`mail.draft.${outboxStatus === 'uncertain' ? 'fateUnknown' : 'onItsWay'}`);
  throw new Refusal(409, reason, { code: 'DRAFT_ON_ITS_WAY', details: { outboxStatus } });
}
