/*
 * Lists, adds, changes, removes and tests the user's mail accounts. An account lives in two
 * places, its row in the database and its password among the secrets, so adding and changing undo
 * the secret by hand when the database write fails. Once both are stored, the IMAP watch is
 * brought in line and a broadcast tells the clients. The account handed back is read anew from the
 * database.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { broadcast } from '../../../events/sse.ts';
import { t } from '../../../i18n/index.ts';
import type { MailAccount, MailAccountInput, MailProviderId } from '../../../shared/records/mail.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { publicConnectionError } from '../connections/failures.ts';
import { forgetWords } from '../database/forgetWords.ts';
import type { MailDatabase } from '../database/index.ts';
import { isAmongMail } from '../database/places.ts';
import type { AccountRow } from '../database/rows.ts';
import { newId } from '../ids.ts';
import { forgetUids } from '../imap/folders.ts';
import { deleteMessages } from '../imap/messages.ts';
import type { MailService } from '../types.ts';
import { cleanupUploads, uploadIds } from '../uploads.ts';
import { accountRow } from './accountRow.ts';
import { type AccountSettings, accountSettings } from './settings.ts';

export { providers } from './providers.ts';

/** Older versions kept another secret of some accounts under this name. */
const legacySecret = (accountId: string): string => `${accountId}-microsoft-refresh`;

export function listAccounts({ store }: MailService): MailAccount[] {
  // One grouped query counts for all accounts. An account with nothing unread has no group, hence
  // the 0 below.
  const unread = new Map(
    store
      .all<{ id: string; count: number }>(
        `SELECT account_id AS id, count(*) AS count FROM mail_messages m
         WHERE is_read = 0 AND is_deleted = 0 AND ${isAmongMail('m')} GROUP BY account_id`,
      )
      .map(({ id, count }) => [id, count]),
  );
  const rows = store.all<AccountRow>('SELECT * FROM mail_accounts ORDER BY email');
  return rows.map(row => publicAccount(row, unread.get(row.id) ?? 0));
}

/**
 * Turns the 0 and 1 of the database into booleans and leaves out columns such as auth_method,
 * which clients don't get to see here.
 */
function publicAccount(row: AccountRow, unreadCount: number): MailAccount {
  return {
    id: row.id,
    email: row.email,
    displayName: row.display_name ?? '',
    provider: row.provider as MailProviderId,
    enabled: row.enabled === 1,
    agentRead: row.agent_read === 1,
    username: row.username,
    imapHost: row.imap_host,
    imapPort: row.imap_port,
    imapTls: row.imap_tls === 1,
    imapSecurity: row.imap_security,
    smtpHost: row.smtp_host,
    smtpPort: row.smtp_port,
    smtpTls: row.smtp_tls === 1,
    syncStatus: row.sync_status,
    lastSyncAt: row.last_sync_at,
    lastError: row.last_error,
    unreadCount,
  };
}

/**
 * Goes through the whole list so that the unread count is included. The row has to be stored
 * before this is called.
 */
const findAccount = (mail: MailService, accountId: string): MailAccount =>
  listAccounts(mail).find(({ id }) => id === accountId)!;

export async function addAccount(mail: MailService, input: MailAccountInput): Promise<MailAccount> {
  const { store, secrets, imap } = mail;
  const settings = accountSettings(input);
  const { password } = input;
  if (typeof password !== 'string' || !password) throw new Refusal(400, t('mail.account.passwordNeeded'));
  // The address is already trimmed and in lower case here, so a different spelling of capitals
  // doesn't get past this.
  if (store.get('SELECT 1 FROM mail_accounts WHERE email = ?', settings.email)) {
    throw new Refusal(409, t('mail.account.exists'));
  }
  const id = newId('mail');
  // The password comes before the row, so that no account is listed without one; if the insert
  // fails, it is cleared again.
  await secrets.save(id, password);
  try {
    const now = new Date().toISOString();
    store.insert('mail_accounts', { id, ...settings, created_at: now, updated_at: now });
  } catch (error) {
    secrets.clear(id);
    throw error;
  }
  if (settings.enabled) imap.watch(id);
  broadcast('mail_account_updated', { accountId: id });
  return findAccount(mail, id);
}

/**
 * Fields that the input leaves out keep their stored values, and so does the password if it is
 * neither given nor cleared.
 */
export async function updateAccount(
  mail: MailService,
  accountId: string,
  input: MailAccountInput,
): Promise<MailAccount> {
  const { store, secrets, imap } = mail;
  const stored = accountRow(store, accountId);
  const settings = accountSettings(input, stored);
  const { password, clearPassword } = input;
  const hasPassword = typeof password === 'string' && password !== '';
  // Storing the settings turns each account into one with a password. One that used another method
  // has none to keep, so it must be entered now.
  if (!clearPassword && !hasPassword && stored.auth_method !== 'password') {
    throw new Refusal(400, t('mail.account.passwordNeededAgain'));
  }
  // Does nothing at first, so that the catch below can call it even if the settings were refused
  // before the secret was touched.
  let restorePassword = () => {};
  try {
    // The settings go first: an address that is taken throws while the old password is still in
    // place. The secret isn't part of the database transaction, so its change is taken back
    // separately.
    store.transaction(() => {
      storeSettings(store, stored, settings);
      if (clearPassword === true) restorePassword = secrets.clear(accountId);
      else if (hasPassword) restorePassword = secrets.save(accountId, password);
    });
  } catch (error) {
    restorePassword();
    throw error;
  }
  // Waits until the new settings are stored, because restorePassword would not bring this secret
  // back.
  secrets.clear(legacySecret(accountId));
  // The watch is ended even if the account stays enabled, so that the next one starts with the new
  // servers and password.
  await imap.unwatch(accountId);
  if (settings.enabled) imap.watch(accountId);
  broadcast('mail_account_updated', { accountId });
  return findAccount(mail, accountId);
}

function storeSettings(store: MailDatabase, stored: AccountRow, settings: AccountSettings): void {
  const others = 'SELECT 1 FROM mail_accounts WHERE email = ? AND id <> ?';
  // The account's own row is left out, or saving it with an unchanged address would be refused.
  if (store.get(others, settings.email, stored.id)) throw new Refusal(400, t('mail.account.exists'));
  store.update('mail_accounts', stored.id, {
    ...settings,
    auth_method: 'password',
    oauth_client_id: null,
    oauth_authorized: 0,
    updated_at: new Date().toISOString(),
  });
  // With another address, user, host or port, the stored UIDs may belong to a different mailbox. A
  // new display name or SMTP host leaves them alone. The comparison works after the update because
  // stored still holds the old values.
  const mailbox = ['email', 'username', 'imap_host', 'imap_port'] as const;
  if (mailbox.some(column => settings[column] !== stored[column])) forgetUids(store, stored.id);
}

/** Forgets an account with all that belongs to it; the mail on the server stays. */
export async function deleteAccount(mail: MailService, accountId: string): Promise<{ deleted: true }> {
  const { store, secrets, imap } = mail;
  // Called only for its refusal: an unknown account ends here, before anything is changed.
  accountRow(store, accountId);
  // Read before the account goes, because the uploads of its drafts are cleaned up only after its
  // row is deleted.
  const drafts = store.all<{ attachments_json: string }>(
    'SELECT attachments_json FROM mail_drafts WHERE account_id = ?',
    accountId,
  );
  // Whatever ends the backend meanwhile, nothing fetches it all again.
  store.run('UPDATE mail_accounts SET enabled = 0 WHERE id = ?', accountId);
  // Has to be over before the messages are listed, or the watch could add some that the list
  // lacks.
  await imap.unwatch(accountId);
  const messages = store.all<{ id: string }>('SELECT id FROM mail_messages WHERE account_id = ?', accountId);
  await deleteMessages(
    store,
    messages.map(({ id }) => id),
  );
  // As long as the account is listed, whatever ends the backend here is made good by removing it again.
  await forgetWords(store);
  secrets.clear(accountId);
  secrets.clear(legacySecret(accountId));
  store.run('DELETE FROM mail_accounts WHERE id = ?', accountId);
  cleanupUploads(store, drafts.flatMap(uploadIds));
  // With force, an account that has no directory for attachments is no error.
  await rm(join(store.attachmentsDir, accountId), { recursive: true, force: true });
  broadcast('mail_account_updated', { accountId, deleted: true });
  return { deleted: true };
}

/** Logs in to both servers, and tells what keeps it from succeeding. */
export async function testAccount({ store, imap, outbox }: MailService, accountId: string): Promise<object> {
  accountRow(store, accountId);
  // IMAP comes first, and if it fails SMTP isn't tried; the error is labelled with the protocol
  // that failed.
  await imap.testAccount(accountId).catch(error => {
    throw publicConnectionError(error, 'IMAP');
  });
  await outbox.testAccount(accountId).catch(error => {
    throw publicConnectionError(error, 'SMTP');
  });
  return {};
}
