import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { FetchMessageObject } from 'imapflow';
import type { MailDatabase } from '../database/index.ts';
import type { Flag, FolderRow } from '../database/rows.ts';

const DELETED_AT_ONCE = 50;

/** What the server says of one copy of a message. */
export interface ServerCopy {
  uid: number;
  flags: string[];
  size: number;
  modseq: string | null;
}

export function serverCopy({ uid, flags, size, modseq }: FetchMessageObject): ServerCopy {
  return { uid, flags: [...(flags ?? [])], size: size ?? 0, modseq: modseq?.toString() ?? null };
}

export interface Marks {
  is_read: Flag;
  is_starred: Flag;
  is_deleted: Flag;
}

export function marksOf(flags: string[]): Marks {
  const has = (flag: string): Flag => (flags.includes(flag) ? 1 : 0);
  return { is_read: has('\\Seen'), is_starred: has('\\Flagged'), is_deleted: has('\\Deleted') };
}

/** Says that a folder holds a message under a UID; whatever stood there, or for the message, gives way. */
export function placeMessage(
  store: MailDatabase,
  folder: FolderRow,
  messageId: string,
  { uid, flags, modseq }: ServerCopy,
): void {
  store.transaction(() => {
    store.run(
      'DELETE FROM mail_message_folders WHERE folder_id = ? AND (uid = ? OR message_id = ?)',
      folder.id,
      uid,
      messageId,
    );
    store.insert('mail_message_folders', {
      message_id: messageId,
      folder_id: folder.id,
      uid,
      flags_json: JSON.stringify(flags),
      modseq,
      last_seen_at: new Date().toISOString(),
    });
  });
}

export function markMessage(store: MailDatabase, messageId: string, marks: Marks): void {
  store.run(
    'UPDATE mail_messages SET is_read = ?, is_starred = ?, is_deleted = ?, updated_at = ? WHERE id = ?',
    marks.is_read,
    marks.is_starred,
    marks.is_deleted,
    new Date().toISOString(),
    messageId,
  );
}

/**
 * Deletes the account's messages that no folder holds any longer; answers whether all of them are gone. Until the end of
 * a run they may turn up in another folder.
 */
export async function removeHomeless(
  store: MailDatabase,
  accountId: string,
  isSpared: (messageId: string) => boolean,
): Promise<boolean> {
  const homeless = store
    .all<{ id: string }>(
      `SELECT id FROM mail_messages WHERE account_id = ?
         AND NOT EXISTS (SELECT 1 FROM mail_message_folders WHERE message_id = mail_messages.id)`,
      accountId,
    )
    .map(({ id }) => id);
  const unwanted = homeless.filter(id => !isSpared(id));
  await deleteMessages(store, unwanted);
  return unwanted.length === homeless.length;
}

/** Deletes messages with their files, a few at a time: each has to be taken out of the index word by word. */
export async function deleteMessages(store: MailDatabase, messageIds: string[]): Promise<void> {
  for (let start = 0; start < messageIds.length; start += DELETED_AT_ONCE) {
    const ids = JSON.stringify(messageIds.slice(start, start + DELETED_AT_ONCE));
    const files = store.transaction(() => {
      const paths = store.all<{ path: string }>(
        `SELECT storage_path AS path FROM mail_attachments
         WHERE message_id IN (SELECT value FROM json_each(?)) AND storage_path IS NOT NULL`,
        ids,
      );
      store.run('DELETE FROM mail_messages WHERE id IN (SELECT value FROM json_each(?))', ids);
      return paths;
    });
    for (const { path } of files) await rm(join(store.attachmentsDir, path), { force: true });
    await setImmediate();
  }
}
