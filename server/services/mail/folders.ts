/*
 * Lists the folders of one account with their message counts, inbox first. Two grouped queries
 * count all and unread messages, and the folder rows look their numbers up by id.
 */
import type { MailFolder, SpecialUse } from '../../shared/records/mail.ts';
import { accountRow } from './accounts/accountRow.ts';
import type { FolderRow } from './database/rows.ts';
import type { MailService } from './types.ts';

/** The inbox stands first, and what is sent or thrown away last. */
const RANKS: Partial<Record<SpecialUse, number>> = { '\\Inbox': 0, '\\Sent': 3, '\\Trash': 4 };
/**
 * `??` matters here: the inbox has rank 0, which `||` would turn into 2.
 */
const rankOf = ({ specialUse }: MailFolder): number => (specialUse && RANKS[specialUse]) ?? 2;

export function listFolders({ store }: MailService, accountId: string): MailFolder[] {
  accountRow(store, accountId);
  // Binds the account id once, so each query passed in needs exactly one placeholder and the
  // columns `id` and `count`.
  const counts = (sql: string) =>
    new Map(store.all<{ id: string; count: number }>(sql, accountId).map(({ id, count }) => [id, count]));
  // A message with two places in one folder counts once there; one that lies in two folders counts
  // in both. Empty folders yield no row and get 0 below.
  const messages = counts(
    `SELECT folder_id AS id, count(DISTINCT message_id) AS count FROM mail_places
     WHERE folder_id IN (SELECT id FROM mail_folders WHERE account_id = ?) GROUP BY folder_id`,
  );
  const unread = counts(
    `SELECT p.folder_id AS id, count(DISTINCT m.id) AS count FROM mail_messages m
     JOIN mail_places p ON p.message_id = m.id
     WHERE m.account_id = ? AND m.is_read = 0 GROUP BY p.folder_id`,
  );
  // The sort is stable, so names stay in order within a rank: Archive, Inbox, Sent, Work becomes
  // Inbox, Archive, Work, Sent.
  return store
    .all<FolderRow>('SELECT * FROM mail_folders WHERE account_id = ? ORDER BY name', accountId)
    .map(folder => ({
      id: folder.id,
      accountId,
      path: folder.path,
      name: folder.name,
      delimiter: folder.delimiter,
      specialUse: folder.special_use,
      messageCount: messages.get(folder.id) ?? 0,
      unreadCount: unread.get(folder.id) ?? 0,
      uidValidity: folder.uid_validity,
      lastUid: folder.last_uid,
      highestModseq: folder.highest_modseq,
      lastSyncAt: folder.last_sync_at,
    }))
    .sort((a, b) => rankOf(a) - rankOf(b));
}
