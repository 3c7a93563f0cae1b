import { t } from '../../../i18n/index.ts';
import { Refusal } from '../../../shared/refusal.ts';
import type { AccountRow } from '../database/rows.ts';
import type { MailSecrets } from './secrets.ts';

export interface Login {
  user: string;
  pass: string;
}

/** What one connection logs in with; read anew for each, so that a changed password counts at once. */
export function accountAuth(account: AccountRow, secrets: MailSecrets): Login {
  const pass = secrets.get(account.id);
  if (!pass) throw new Refusal(400, t('mail.secret.missing'));
  return { user: account.username, pass };
}
