import type { ListResponse } from 'imapflow';
import type { MailDatabase } from '../database/index.ts';
import type { FolderRow } from '../database/rows.ts';
import { idOf } from '../ids.ts';

/** Stores a folder as the server lists it; what is known of its messages stays. */
export function upsertFolder(store: MailDatabase, accountId: string, listed: ListResponse): FolderRow {
  const { path, name, delimiter, specialUse } = listed;
  return store.get<FolderRow>(
    `INSERT INTO mail_folders (id, account_id, path, name, delimiter, special_use) VALUES (?, ?, ?, ?, ?, ?)
     ON CONFLICT (account_id, path) DO UPDATE
       SET name = excluded.name, delimiter = excluded.delimiter, special_use = excluded.special_use
     RETURNING *`,
    idOf('folder', accountId, path),
    accountId,
    path,
    name || path,
    delimiter || '/',
    specialUse ?? null,
  )!;
}

/**
 * Forgets the folders that the server no longer has, because another program has renamed or deleted them; answers
 * whether there were any. Their mails are wherever this run has found them.
 */
export function removeOthers(store: MailDatabase, accountId: string, folderIds: string[]): boolean {
  const sql = 'DELETE FROM mail_folders WHERE account_id = ? AND id NOT IN (SELECT value FROM json_each(?))';
  return store.run(sql, accountId, JSON.stringify(folderIds)).changes > 0;
}

export const isInbox = ({ special_use: use, path }: FolderRow): boolean =>
  use === '\\Inbox' || path.toUpperCase() === 'INBOX';

/**
 * Forgets which messages a folder holds, because its UIDs mean nothing any longer. The messages themselves stay
 * until the end of the run, which finds them again.
 */
export function restartFolder(store: MailDatabase, folder: FolderRow, uidValidity: string): FolderRow {
  return store.transaction(() => {
    store.run('DELETE FROM mail_message_folders WHERE folder_id = ?', folder.id);
    return store.get<FolderRow>(
      `UPDATE mail_folders SET uid_validity = ?, last_uid = 0, highest_modseq = NULL, sync_token = NULL,
         last_sync_at = NULL WHERE id = ? RETURNING *`,
      uidValidity,
      folder.id,
    )!;
  });
}

/** The account may hold other mail than before: every folder starts anew with the next run. */
export function forgetUids(store: MailDatabase, accountId: string): void {
  // No server uses 0.
  store.run("UPDATE mail_folders SET uid_validity = '0' WHERE account_id = ?", accountId);
}
