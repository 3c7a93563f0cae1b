import { broadcast } from '../../../events/sse.ts';
import { t } from '../../../i18n/index.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { accountRow } from '../accounts/accountRow.ts';
import { failureCode, isRefusedLogin } from '../connections/failures.ts';
import type { MailDatabase } from '../database/index.ts';
import { rebuildThreads } from '../threads/rebuild.ts';
import type { Connections } from './connections.ts';
import { removeOthers, upsertFolder } from './folders.ts';
import { removeHomeless } from './messages.ts';
import { readAgain } from './readAgain.ts';
import { type SyncContext, syncFolder } from './syncFolder.ts';

/** How often a long run shows the mail that it has fetched so far. */
const SHOW_INTERVAL_MS = 5000;

interface AccountContext extends Omit<SyncContext, 'onStored'> {
  connections: Connections;
  /** The accounts whose threads are as their messages are. */
  threaded: Set<string>;
}

/** Brings all folders of an account in step with its server, on one connection. */
export async function syncAccount(
  context: AccountContext,
  accountId: string,
): Promise<{ folders: string[] }> {
  const { store } = context;
  accountRow(store, accountId);
  showStatus(store, accountId, 'syncing', null);
  try {
    const folders = await syncFolders(context, accountId);
    settleSentCopies(store, accountId);
    showStatus(store, accountId, 'idle', null);
    return { folders };
  } catch (error) {
    if (context.connections.isShut(accountId)) showStatus(store, accountId, 'idle', null, false);
    else showStatus(store, accountId, 'error', failureText(error));
    throw error;
  }
}

function syncFolders(context: AccountContext, accountId: string): Promise<string[]> {
  const { store, helper, connections, threaded, isInHand } = context;
  let shownAt = Date.now();
  const onStored = async () => {
    if (Date.now() - shownAt < SHOW_INTERVAL_MS) return;
    await rebuildThreads(store, helper, accountId);
    broadcast('mail_account_updated', { accountId, syncStatus: 'syncing' });
    shownAt = Date.now();
  };
  return connections.use(accountId, async client => {
    const synchronised: string[] = [];
    // A run that fails leaves them to the next one.
    let hasChanged = !threaded.delete(accountId);
    const folders = (await client.list()).filter(({ flags }) => !flags.has('\\Noselect'));
    // Every mailbox has one: this is no complete list.
    if (!folders.some(({ path }) => path.toUpperCase() === 'INBOX')) throw new Error('There is no inbox');
    for (const listed of folders) {
      const folder = upsertFolder(store, accountId, listed);
      const changed = await syncFolder({ store, helper, isInHand, onStored }, client, folder);
      hasChanged ||= changed;
      synchronised.push(folder.id);
    }
    const hasLost = removeOthers(store, accountId, synchronised);
    const hasReread = await readAgain({ store, helper }, client, accountId);
    if (hasChanged || hasLost || hasReread) {
      const isClean = await removeHomeless(store, accountId, isInHand);
      await rebuildThreads(store, helper, accountId);
      // What is still in hand is looked at again.
      if (!isClean) return synchronised;
    }
    threaded.add(accountId);
    return synchronised;
  });
}

/** An account that was deleted meanwhile is not spoken of again. */
function showStatus(
  store: MailDatabase,
  accountId: string,
  syncStatus: 'syncing' | 'idle' | 'error',
  error: string | null,
  isDone = syncStatus === 'idle',
): void {
  const now = new Date().toISOString();
  const lastSyncAt = isDone ? now : null;
  const { changes } = store.run(
    `UPDATE mail_accounts SET sync_status = ?, last_error = ?, last_sync_at = coalesce(?, last_sync_at),
       updated_at = ? WHERE id = ?`,
    syncStatus,
    error,
    lastSyncAt,
    now,
    accountId,
  );
  if (changes === 0) return;
  broadcast('mail_account_updated', { accountId, syncStatus, ...(lastSyncAt && { lastSyncAt }) });
}

/** Never the server's own words. */
function failureText(error: unknown): string {
  if (error instanceof Refusal) return error.message;
  if (isRefusedLogin(error)) return t('mail.sync.refusedLogin');
  const code = failureCode(error);
  return code ? t('mail.sync.failedWithCode', { code }) : t('mail.sync.failed');
}

/** Sent messages whose copy has turned up in the Sent folder, however it got there. */
function settleSentCopies(store: MailDatabase, accountId: string): void {
  const found = store.all<{ id: string }>(
    `UPDATE mail_outbox SET sent_append_status = 'stored', sent_append_error = NULL, updated_at = ?
     WHERE account_id = ? AND status = 'sent' AND sent_append_status <> 'stored' AND EXISTS (
       SELECT 1 FROM mail_messages m
       JOIN mail_message_folders mf ON mf.message_id = m.id
       JOIN mail_folders f ON f.id = mf.folder_id
       WHERE m.account_id = mail_outbox.account_id AND m.rfc_message_id = mail_outbox.rfc_message_id
         AND f.special_use = '\\Sent')
     RETURNING id`,
    new Date().toISOString(),
    accountId,
  );
  for (const { id: outboxId } of found) {
    broadcast('mail_outbox_updated', { accountId, outboxId, status: 'sent', sentAppendStatus: 'stored' });
  }
}
