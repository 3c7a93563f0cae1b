/*
 * Fetches the stored row of an account and refuses an unknown id with a 404, so that callers can
 * rely on a row.
 */
import { t } from '../../../i18n/index.ts';
import { Refusal } from '../../../shared/refusal.ts';
import type { MailDatabase } from '../database/index.ts';
import type { AccountRow } from '../database/rows.ts';

export function accountRow(store: MailDatabase, accountId: unknown): AccountRow {
  const row = store.get<AccountRow>('SELECT * FROM mail_accounts WHERE id = ?', String(accountId));
  if (!row) throw new Refusal(404, t('mail.account.notFound'));
  return row;
}
