/*
 * Turns fetched messages into rows of one folder, in two stages. A message begins to be read as
 * soon as it is added; its result is taken from the front of a queue, gathered in a group, and the
 * group is stored in one transaction. Reading may overlap, but storing keeps the order in which
 * messages were added. After the last message the caller has to call the finishing method, or the
 * tail of the queue and the last small group stay unstored.
 */
import type { FetchMessageObject } from 'imapflow';
import type { MailDatabase } from '../database/index.ts';
import type { FolderRow } from '../database/rows.ts';
import { type MessageRecord, UnreadableMail } from '../mime/parse.ts';
import { announceArrival, announcesArrivals } from './arrivals.ts';
import type { Twins } from './copies.ts';
import { envelopeMessage } from './envelope.ts';
import { markMessage, marksOf, placeMessage, type ServerCopy } from './messages.ts';
import { insertMessage, messageKeyOf } from './storeMessage.ts';
import type { Listing, SyncContext } from './syncFolder.ts';

const MAX_READING = 10;
const MAX_READING_BYTES = 16 * 1024 * 1024;
/** Each transaction costs the index as much as several messages do, and a long one keeps everybody waiting. */
const STORED_AT_ONCE = 20;
const TEXT_STORED_AT_ONCE = 500_000;

export interface Target {
  folder: FolderRow;
  listing: Listing;
  twins: Twins;
}

/** The id of a message that the account has already, or what a new one says. */
type Found = string | MessageRecord;

/** Takes messages as they arrive: some are read while others are stored, in their order. */
export class Intake {
  readonly #context: SyncContext;
  readonly #target: Target;
  readonly #announces: boolean;
  readonly #reading: { found: Promise<Found>; copy: ServerCopy }[] = [];
  #read: { found: Found; copy: ServerCopy }[] = [];

  constructor(context: SyncContext, target: Target) {
    this.#context = context;
    this.#target = target;
    this.#announces = announcesArrivals(context.store, target.folder);
  }

  /** Waits while too much is under way. */
  async add(message: FetchMessageObject, copy: ServerCopy): Promise<void> {
    const found = this.#readMessage(message);
    // The error still reaches whoever awaits this promise later; without a handler now, Node would
    // report an unhandled rejection.
    found.catch(() => {});
    this.#reading.push({ found, copy });
    // Ten messages may stay in reading. One of 20 MB exceeds the byte limit by itself, so the
    // queue is emptied before the next is accepted.
    const isFull = () =>
      this.#reading.length > MAX_READING ||
      this.#reading.reduce((sum, { copy: { size } }) => sum + size, 0) > MAX_READING_BYTES;
    while (isFull()) await this.#takeNext();
  }

  async finish(): Promise<void> {
    try {
      while (this.#reading.length > 0) await this.#takeNext();
    } finally {
      // When a reading fails, those that were read before it are stored all the same.
      this.#store();
    }
  }

  async #takeNext(): Promise<void> {
    // Takes the oldest, even if a later one is ready: this keeps the order.
    const { found, copy } = this.#reading.shift()!;
    this.#read.push({ found: await found, copy });
    const text = this.#read.reduce(
      (sum, one) => sum + (typeof one.found === 'string' ? 0 : one.found.textBody.length),
      0,
    );
    if (this.#read.length >= STORED_AT_ONCE || text > TEXT_STORED_AT_ONCE) this.#store();
  }

  async #readMessage(message: FetchMessageObject): Promise<Found> {
    const { store, helper } = this.#context;
    const { id: folderId, account_id: accountId } = this.#target.folder;
    if (!message.source) return envelopeMessage(message, folderId);
    const messageKey = messageKeyOf(message.source);
    // Content that the account has already needs no parsing, only a new place.
    const known = findMessage(store, accountId, messageKey);
    if (known) return known;
    try {
      const { attachmentsDir } = store;
      const { internalDate: receivedAt } = message;
      return await helper.parse(message.source, { attachmentsDir, accountId, messageKey, receivedAt });
    } catch (error) {
      if (!(error instanceof UnreadableMail)) throw error;
      console.warn(`[IMAP] A message of ${accountId} is kept without its body:`, error.message);
      return envelopeMessage(message, folderId);
    }
  }

  #store(): void {
    const read = this.#read;
    // Emptied before the transaction, so that a group that fails isn't tried again by the next
    // call.
    this.#read = [];
    const { store } = this.#context;
    const { folder } = this.#target;
    store.transaction(() => {
      for (const { found, copy } of read) {
        const id = this.#storeMessage(found, copy);
        // With a last_uid of 2, a copy under UID 3 is announced and one under UID 2 isn't.
        if (this.#announces && copy.uid > folder.last_uid) announceArrival(store, folder, id);
      }
    });
  }

  /** The same content is stored once, however many folders hold it. */
  #storeMessage(found: Found, copy: ServerCopy): string {
    const { store, isInHand } = this.#context;
    const { folder, listing, twins } = this.#target;
    // Looked up a second time: two equal messages in one group are both parsed, and the first is a
    // row by the time the second gets here.
    const known = typeof found === 'string' ? found : findMessage(store, folder.account_id, found.messageKey);
    const id = known ?? insertMessage(store, folder.account_id, found as MessageRecord, copy);
    if (known) {
      const before = store.get<{ uid: number }>(
        'SELECT uid FROM mail_message_folders WHERE folder_id = ? AND message_id = ?',
        folder.id,
        known,
      );
      // The folder has one row for each message. If UIDs 1 and 3 hold the same content, the row
      // moves to 3, and 1 is remembered as its twin. This has to be read before the new place
      // replaces the old.
      if (before && listing.has(before.uid)) twins.set(before.uid, known);
      if (folder.special_use !== '\\All' && !isInHand(known)) {
        markMessage(store, known, marksOf(copy.flags));
      }
    }
    placeMessage(store, folder, id, copy);
    return id;
  }
}

function findMessage(store: MailDatabase, accountId: string, messageKey: string): string | undefined {
  const sql = 'SELECT id FROM mail_messages WHERE account_id = ? AND message_key = ?';
  return store.get<{ id: string }>(sql, accountId, messageKey)?.id;
}
