import type { MailOperation } from '../../../shared/records/mail.ts';
import type { MailService } from '../types.ts';
import { carryOut } from './carryOut.ts';

/** Does what has waited for an account's server, in its order; stops when that is away again. */
export async function resumeActions(mail: MailService, accountId: string): Promise<void> {
  const { store, imap } = mail;
  const waiting = store.all<MailOperation>(
    "SELECT * FROM mail_operations WHERE status = 'queued' AND account_id = ? ORDER BY rowid",
    accountId,
  );
  let hasDone = false;
  for (const operation of waiting) {
    const outcome = await carryOut(mail, operation);
    hasDone ||= outcome === 'done';
    if (outcome === 'away') break;
  }
  if (hasDone) await imap.syncAccount(accountId);
}

/** What the end of the backend has cut short is done again; that changes nothing that has been done. */
export function recoverActions({ store }: Pick<MailService, 'store'>): void {
  store.run("UPDATE mail_operations SET status = 'queued' WHERE status = 'applying'");
}
