import { setImmediate } from 'node:timers/promises';
import type { ImapFlow } from 'imapflow';
import type { MailDatabase } from '../database/index.ts';
import type { FolderRow } from '../database/rows.ts';
import type { MailHelper } from '../helper/index.ts';
import { readTwins, type StoredCopy, storeTwins, type Twins } from './copies.ts';
import { fetchNew } from './fetchNew.ts';
import { isInbox, restartFolder } from './folders.ts';
import { markMessage, marksOf, placeMessage, type ServerCopy, serverCopy } from './messages.ts';

const LISTED_AT_ONCE = 500;

export interface SyncContext {
  store: MailDatabase;
  helper: MailHelper;
  /** Whether the user's own action on a message is still on its way to the server. */
  isInHand: (messageId: string) => boolean;
  /** Called now and then while new messages are stored. */
  onStored: () => Promise<void>;
}

/** What the server lists of a folder, by UID. */
export type Listing = Map<number, ServerCopy>;

/** Brings one folder in step with the server; answers whether messages have come or gone. */
export async function syncFolder(
  context: SyncContext,
  client: ImapFlow,
  folder: FolderRow,
): Promise<boolean> {
  const lock = await client.getMailboxLock(folder.path).catch(error => {
    if (isInbox(folder) || error.responseStatus !== 'NO') throw error;
  });
  // A folder of others that isn't open to the user keeps nobody from the rest of their mail.
  if (!lock) return false;
  try {
    return await syncSelected(context, client, folder);
  } finally {
    lock.release();
  }
}

async function syncSelected(context: SyncContext, client: ImapFlow, row: FolderRow): Promise<boolean> {
  if (!client.mailbox) throw new Error('The mailbox was closed');
  const { store, helper } = context;
  const { exists, highestModseq } = client.mailbox;
  const modseq = highestModseq?.toString() ?? null;
  const uidValidity = String(client.mailbox.uidValidity);
  const folder = row.uid_validity === uidValidity ? row : restartFolder(store, row, uidValidity);
  const twins = readTwins(folder);
  // Messages may be gone although the number of the last change has stayed the same.
  if (modseq && folder.highest_modseq === modseq && countCopies(store, folder) + twins.size === exists) {
    store.run('UPDATE mail_folders SET last_sync_at = ? WHERE id = ?', new Date().toISOString(), folder.id);
    return false;
  }

  const stored = await helper.readCopies(folder.id);
  const listing = exists > 0 ? await listCopies(client) : new Map();
  refreshMarks(context, folder, stored, listing);
  const known = new Set([...stored.map(({ uid }) => uid), ...twins.keys()]);
  const fresh = [...listing.values()].filter(({ uid }) => !known.has(uid));
  await fetchNew(context, client, { folder, listing, twins }, fresh);

  // The listing is whole and all that is new is here: only now may anything be taken away.
  const gone = stored.filter(({ uid }) => !listing.has(uid));
  store.transaction(() => {
    for (const copy of gone) dropCopy(store, folder, copy, listing, twins);
    for (const uid of twins.keys()) if (!listing.has(uid)) twins.delete(uid);
    storeTwins(store, folder.id, twins);
    store.run(
      'UPDATE mail_folders SET last_uid = ?, highest_modseq = ?, last_sync_at = ? WHERE id = ?',
      listing.keys().reduce((last, uid) => Math.max(last, uid), 0),
      modseq,
      new Date().toISOString(),
      folder.id,
    );
  });
  return fresh.length > 0 || gone.length > 0;
}

function countCopies(store: MailDatabase, folder: FolderRow): number {
  const sql = 'SELECT count(*) AS count FROM mail_message_folders WHERE folder_id = ?';
  return store.get<{ count: number }>(sql, folder.id)!.count;
}

async function listCopies(client: ImapFlow): Promise<Listing> {
  const listing: Listing = new Map();
  const query = { uid: true, flags: true, size: true };
  for await (const message of client.fetch('1:*', query, { uid: true })) {
    listing.set(message.uid, serverCopy(message));
    // A long list arrives at once, and its lines are read without a pause.
    if (listing.size % LISTED_AT_ONCE === 0) await setImmediate();
  }
  return listing;
}

/** Takes over what the server says of messages that are known; most runs find nothing to write. */
function refreshMarks(
  { store, isInHand }: SyncContext,
  folder: FolderRow,
  stored: StoredCopy[],
  listing: Listing,
): void {
  store.transaction(() => {
    for (const copy of stored) {
      const listed = listing.get(copy.uid);
      if (!listed) continue;
      const flags = JSON.stringify(listed.flags);
      if (flags !== copy.flags_json || listed.modseq !== copy.modseq) {
        store.run(
          `UPDATE mail_message_folders SET flags_json = ?, modseq = ?, last_seen_at = ?
           WHERE folder_id = ? AND uid = ?`,
          flags,
          listed.modseq,
          new Date().toISOString(),
          folder.id,
          copy.uid,
        );
      }
      // A folder of all mail repeats what others hold, often with marks of its own.
      if (folder.special_use === '\\All') continue;
      const marks = marksOf(listed.flags);
      const isSame =
        marks.is_read === copy.is_read &&
        marks.is_starred === copy.is_starred &&
        marks.is_deleted === copy.is_deleted;
      if (!isSame && !isInHand(copy.message_id)) markMessage(store, copy.message_id, marks);
    }
  });
}

/** Forgets one copy; another one of the same message in this folder takes its place. */
function dropCopy(
  store: MailDatabase,
  folder: FolderRow,
  { uid, message_id: messageId }: StoredCopy,
  listing: Listing,
  twins: Twins,
): void {
  const { changes } = store.run(
    'DELETE FROM mail_message_folders WHERE folder_id = ? AND uid = ?',
    folder.id,
    uid,
  );
  const twin = twins.entries().find(([other, id]) => id === messageId && listing.has(other));
  if (changes === 0 || !twin) return;
  twins.delete(twin[0]);
  placeMessage(store, folder, messageId, listing.get(twin[0])!);
}
