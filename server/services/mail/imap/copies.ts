import type { MailDatabase } from '../database/index.ts';
import type { FolderRow } from '../database/rows.ts';
import type { Statements } from '../database/statements.ts';
import { storedList } from '../storedList.ts';
import type { Marks } from './messages.ts';

/**
 * A folder may hold the same message several times. The row in `mail_message_folders` stands for the newest copy;
 * the UIDs of the others are kept here, or every run would fetch them again.
 */
export type Twins = Map<number, string>;

export function readTwins(folder: Pick<FolderRow, 'sync_token'>): Twins {
  return new Map(storedList<[number, string]>(folder.sync_token));
}

export function storeTwins(store: MailDatabase, folderId: string, twins: Twins): void {
  const token = twins.size > 0 ? JSON.stringify([...twins]) : null;
  store.run('UPDATE mail_folders SET sync_token = ? WHERE id = ?', token, folderId);
}

/** A message's place in a folder, with the marks that the message has. */
export interface StoredCopy extends Marks {
  uid: number;
  message_id: string;
  flags_json: string;
  modseq: string | null;
}

export function readCopies(db: Statements, folderId: string): StoredCopy[] {
  return db.all<StoredCopy>(
    `SELECT f.uid, f.message_id, f.flags_json, f.modseq, m.is_read, m.is_starred, m.is_deleted
     FROM mail_message_folders f JOIN mail_messages m ON m.id = f.message_id WHERE f.folder_id = ?`,
    folderId,
  );
}

/** Every copy of a message in one folder. */
export interface Copy {
  messageId: string;
  folder: FolderRow;
  uids: number[];
}

/** Where the given messages lie. */
export function copiesOf(store: MailDatabase, messageIds: string[]): Copy[] {
  const rows = store.all<{ message_id: string; folder_id: string; uid: number }>(
    `SELECT message_id, folder_id, uid FROM mail_message_folders
     WHERE message_id IN (SELECT value FROM json_each(?)) ORDER BY rowid`,
    JSON.stringify(messageIds),
  );
  const folders = new Map(
    [...new Set(rows.map(row => row.folder_id))].map(id => {
      const folder = store.get<FolderRow>('SELECT * FROM mail_folders WHERE id = ?', id)!;
      return [id, { folder, twins: [...readTwins(folder)] }];
    }),
  );
  return rows.map(({ message_id: messageId, folder_id: folderId, uid }) => {
    const { folder, twins } = folders.get(folderId)!;
    const others = twins.filter(([, id]) => id === messageId).map(([twin]) => twin);
    return { messageId, folder, uids: [uid, ...others] };
  });
}
