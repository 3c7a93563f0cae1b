import { createHash } from 'node:crypto';
import type { FetchMessageObject, ImapFlow } from 'imapflow';
import { broadcast } from '../../../events/sse.ts';
import { accountRow } from '../accounts/accountRow.ts';
import type { MailDatabase } from '../database/index.ts';
import type { AccountRow, FolderRow, MessageRow } from '../database/rows.ts';
import type { MailHelper } from '../helper/index.ts';
import { DEFAULT_LIMITS, type MessageRecord, UnreadableMail } from '../mime/parse.ts';
import { storedList } from '../storedList.ts';
import type { Twins } from './copies.ts';
import { envelopeMessage } from './envelope.ts';
import { insertMessage, markMessage, marksOf, placeMessage, type ServerCopy } from './messages.ts';
import type { Listing, SyncContext } from './syncFolder.ts';

const BATCH_SIZE = 20;

interface Target {
  account: AccountRow;
  folder: FolderRow;
  listing: Listing;
  twins: Twins;
}

/** Downloads and stores messages that a folder has and the database doesn't. */
export async function fetchNew(
  context: SyncContext,
  client: ImapFlow,
  target: Target,
  fresh: ServerCopy[],
): Promise<void> {
  const { store } = context;
  const { account, folder } = target;
  const announces = announcesArrivals(store, account.id, folder);
  const isFetchable = ({ size }: ServerCopy) => size <= DEFAULT_LIMITS.messageBytes;
  const { true: whole = [], false: large = [] } = Object.groupBy(fresh, copy => `${isFetchable(copy)}`);
  const source = { start: 0, maxLength: DEFAULT_LIMITS.messageBytes };
  for (const batch of [...batches(whole, { source }), ...batches(large, {})]) {
    const query = { uid: true, envelope: true, ...batch.query };
    // Nothing else can be asked of the server in this loop.
    for await (const message of client.fetch(batch.uids, query, { uid: true })) {
      const copy = target.listing.get(message.uid);
      if (!copy) continue;
      const id = await storeMessage(context, target, message, copy);
      if (announces && copy.uid > folder.last_uid) announceArrival(store, folder, id);
    }
    await context.onStored();
  }
}

function batches<Query>(copies: ServerCopy[], query: Query): { uids: number[]; query: Query }[] {
  const uids = copies.map(({ uid }) => uid).sort((a, b) => a - b);
  return Array.from({ length: Math.ceil(uids.length / BATCH_SIZE) }, (_, index) => ({
    uids: uids.slice(index * BATCH_SIZE, (index + 1) * BATCH_SIZE),
    query,
  }));
}

/** The same content is stored once, however many folders hold it. */
async function storeMessage(
  { store, helper, isInHand }: SyncContext,
  { account, folder, listing, twins }: Target,
  message: FetchMessageObject,
  copy: ServerCopy,
): Promise<string> {
  const messageKey = message.source && `sha256:${createHash('sha256').update(message.source).digest('hex')}`;
  const known = messageKey && findMessage(store, account.id, messageKey);
  if (!known) {
    const record = await readMessage(helper, store.attachmentsDir, folder, message, messageKey);
    // An envelope may have been stored by a run that failed later.
    const id =
      findMessage(store, account.id, record.messageKey) ?? insertMessage(store, account.id, record, copy);
    placeMessage(store, folder, id, copy);
    return id;
  }
  const before = store.get<{ uid: number }>(
    'SELECT uid FROM mail_message_folders WHERE folder_id = ? AND message_id = ?',
    folder.id,
    known,
  );
  if (before && listing.has(before.uid)) twins.set(before.uid, known);
  placeMessage(store, folder, known, copy);
  if (folder.special_use !== '\\All' && !isInHand(known)) markMessage(store, known, marksOf(copy.flags));
  return known;
}

function findMessage(store: MailDatabase, accountId: string, messageKey: string): string | undefined {
  const row = store.get<{ id: string }>(
    'SELECT id FROM mail_messages WHERE account_id = ? AND message_key = ?',
    accountId,
    messageKey,
  );
  return row?.id;
}

async function readMessage(
  helper: MailHelper,
  attachmentsDir: string,
  { id: folderId, account_id: accountId }: FolderRow,
  message: FetchMessageObject,
  messageKey: string | undefined,
): Promise<MessageRecord> {
  if (!message.source || !messageKey) return envelopeMessage(message, folderId);
  try {
    return await helper.parse(message.source, { attachmentsDir, accountId, messageKey });
  } catch (error) {
    if (!(error instanceof UnreadableMail)) throw error;
    console.warn(`[IMAP] A message of ${accountId} is kept without its body:`, error.message);
    return envelopeMessage(message, folderId);
  }
}

/** Only what comes into an inbox that has been read before is news, and only agents are told. */
function announcesArrivals(store: MailDatabase, accountId: string, folder: FolderRow): boolean {
  const { enabled, agent_read: isOpenToAgents } = accountRow(store, accountId);
  const isInbox = folder.special_use === '\\Inbox' || folder.path.toUpperCase() === 'INBOX';
  return folder.last_sync_at !== null && isInbox && enabled === 1 && isOpenToAgents === 1;
}

function announceArrival(store: MailDatabase, folder: FolderRow, messageId: string): void {
  const message = store.get<Pick<MessageRow, 'subject' | 'from_json' | 'message_date' | 'has_attachments'>>(
    'SELECT subject, from_json, message_date, has_attachments FROM mail_messages WHERE id = ?',
    messageId,
  );
  if (!message) return;
  broadcast('mail_message_received', {
    accountId: folder.account_id,
    messageId,
    folderId: folder.id,
    subject: message.subject,
    from: storedList(message.from_json),
    date: message.message_date,
    hasAttachments: message.has_attachments === 1,
  });
}
