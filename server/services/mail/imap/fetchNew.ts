import { createHash } from 'node:crypto';
import type { FetchMessageObject, ImapFlow } from 'imapflow';
import type { MailDatabase } from '../database/index.ts';
import type { FolderRow } from '../database/rows.ts';
import { DEFAULT_LIMITS, type MessageRecord, UnreadableMail } from '../mime/parse.ts';
import { announceArrival, announcesArrivals } from './arrivals.ts';
import type { Twins } from './copies.ts';
import { envelopeMessage } from './envelope.ts';
import { insertMessage, markMessage, marksOf, placeMessage, type ServerCopy } from './messages.ts';
import type { Listing, SyncContext } from './syncFolder.ts';

const BATCH_SIZE = 20;
const MAX_TEXT_AT_ONCE = 500_000;

interface Target {
  folder: FolderRow;
  listing: Listing;
  twins: Twins;
}

/** The id of a message that the account has already, or what a new one says. */
type Found = string | MessageRecord;

/** Downloads and stores messages that a folder has and the database doesn't. */
export async function fetchNew(
  context: SyncContext,
  client: ImapFlow,
  target: Target,
  fresh: ServerCopy[],
): Promise<void> {
  const { store } = context;
  const { folder, listing } = target;
  const announces = announcesArrivals(store, folder);
  const read: { found: Found; copy: ServerCopy }[] = [];
  const storeRead = () =>
    store.transaction(() => {
      for (const { found, copy } of read.splice(0)) {
        const id = storeMessage(context, target, found, copy);
        if (announces && copy.uid > folder.last_uid) announceArrival(store, folder, id);
      }
    });
  const take = async (reading: Promise<Found>, copy: ServerCopy) => {
    read.push({ found: await reading, copy });
    // Each transaction costs the index as much as several messages do, and a long one keeps everybody waiting.
    if (textLength(read) > MAX_TEXT_AT_ONCE) storeRead();
  };

  for (const { uids, query } of batches(fresh)) {
    let taking = Promise.resolve();
    try {
      // Nothing else can be asked of the server in this loop.
      for await (const message of client.fetch(uids, query, { uid: true })) {
        const copy = listing.get(message.uid);
        if (!copy) continue;
        // The next message comes while this one is read.
        const reading = readMessage(context, folder, message);
        reading.catch(() => {});
        await taking;
        taking = take(reading, copy);
        taking.catch(() => {});
      }
    } finally {
      await Promise.allSettled([taking]);
      storeRead();
    }
    await taking;
    await context.onStored();
  }
}

const textLength = (read: { found: Found }[]): number =>
  read.reduce((sum, { found }) => sum + (typeof found === 'string' ? 0 : found.textBody.length), 0);

/** What is too large is asked for without its source. */
function batches(fresh: ServerCopy[]) {
  const maxLength = DEFAULT_LIMITS.messageBytes;
  const sorted = fresh.toSorted((a, b) => a.uid - b.uid);
  return [true, false].flatMap(isWhole => {
    const uids = sorted.filter(({ size }) => size <= maxLength === isWhole).map(({ uid }) => uid);
    const query = { uid: true, envelope: true, ...(isWhole && { source: { start: 0, maxLength } }) };
    return Array.from({ length: Math.ceil(uids.length / BATCH_SIZE) }, (_, index) => ({
      uids: uids.slice(index * BATCH_SIZE, (index + 1) * BATCH_SIZE),
      query,
    }));
  });
}

/** Answers what a message says, or the id of one with the same content that the account has already. */
async function readMessage(
  { store, helper }: SyncContext,
  { id: folderId, account_id: accountId }: FolderRow,
  message: FetchMessageObject,
): Promise<Found> {
  if (!message.source) return envelopeMessage(message, folderId);
  const messageKey = `sha256:${createHash('sha256').update(message.source).digest('hex')}`;
  const known = findMessage(store, accountId, messageKey);
  if (known) return known;
  try {
    const { attachmentsDir } = store;
    return await helper.parse(message.source, { attachmentsDir, accountId, messageKey });
  } catch (error) {
    if (!(error instanceof UnreadableMail)) throw error;
    console.warn(`[IMAP] A message of ${accountId} is kept without its body:`, error.message);
    return envelopeMessage(message, folderId);
  }
}

/** The same content is stored once, however many folders hold it. */
function storeMessage(
  { store, isInHand }: SyncContext,
  { folder, listing, twins }: Target,
  found: Found,
  copy: ServerCopy,
): string {
  const { account_id: accountId } = folder;
  const known = typeof found === 'string' ? found : findMessage(store, accountId, found.messageKey);
  const id = known ?? insertMessage(store, accountId, found as MessageRecord, copy);
  if (known) {
    const before = store.get<{ uid: number }>(
      'SELECT uid FROM mail_message_folders WHERE folder_id = ? AND message_id = ?',
      folder.id,
      known,
    );
    if (before && listing.has(before.uid)) twins.set(before.uid, known);
    if (folder.special_use !== '\\All' && !isInHand(known)) {
      markMessage(store, known, marksOf(copy.flags));
    }
  }
  placeMessage(store, folder, id, copy);
  return id;
}

function findMessage(store: MailDatabase, accountId: string, messageKey: string): string | undefined {
  const sql = 'SELECT id FROM mail_messages WHERE account_id = ? AND message_key = ?';
  return store.get<{ id: string }>(sql, accountId, messageKey)?.id;
}
