/*
 * Offers the outbox to callers outside in the form of public items. The list is read straight from
 * the table, while the other operations go through the `Outbox`, which checks the status and may
 * refuse; such refusals pass through unchanged.
 */
import type { MailOutboxItem } from '../../../shared/records/mail.ts';
import type { OutboxRow } from '../database/rows.ts';
import type { MailService } from '../types.ts';
import { OUTBOX_COLUMNS } from './items.ts';
import { publicItem } from './publicItem.ts';

/** What was sent from an account, or the newest of all accounts. */
export function listOutbox({ store }: MailService, accountId?: string): MailOutboxItem[] {
  // `rowid` settles the order of items created in the same millisecond. Without an account, or
  // with an empty id, the 200 newest of all are listed.
  const select = `SELECT ${OUTBOX_COLUMNS} FROM mail_outbox`;
  const newest = 'ORDER BY created_at DESC, rowid DESC';
  const rows = accountId
    ? store.all<OutboxRow>(`${select} WHERE account_id = ? ${newest}`, accountId)
    : store.all<OutboxRow>(`${select} ${newest} LIMIT 200`);
  return rows.map(publicItem);
}

export async function retryOutbox({ outbox }: MailService, outboxId: string): Promise<MailOutboxItem> {
  return publicItem(await outbox.retry(outboxId));
}

export async function reconcileOutbox(
  { outbox }: MailService,
  outboxId: string,
): Promise<MailOutboxItem & { found: boolean }> {
  // `found` is taken out and put back because `publicItem` copies only the fields it knows.
  const { found, ...item } = await outbox.reconcile(outboxId);
  return { ...publicItem(item), found };
}

export async function resolveOutbox(
  { outbox }: MailService,
  outboxId: string,
  outcome: unknown,
): Promise<MailOutboxItem> {
  return publicItem(await outbox.resolveUncertain(outboxId, outcome));
}

export async function storeSent({ outbox }: MailService, outboxId: string): Promise<MailOutboxItem> {
  return publicItem(await outbox.storeSent(outboxId));
}
