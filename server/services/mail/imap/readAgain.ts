/*
 * Repairs stored messages by fetching their source again and parsing it anew. The candidates come
 * from a query on the database, are grouped by folder so that each mailbox is opened once, and are
 * fetched in batches by UID. A flag on the account starts the work and is cleared only after the
 * last folder, so a run that breaks off begins again from the query.
 */
import type { FetchMessageObject, ImapFlow } from 'imapflow';
import type { MailDatabase } from '../database/index.ts';
import type { FolderRow } from '../database/rows.ts';
import type { Statements } from '../database/statements.ts';
import type { MailHelper } from '../helper/index.ts';
import { UnreadableMail } from '../mime/parse.ts';
import { messageKeyOf, rewriteMessage } from './storeMessage.ts';

const BATCH_SIZE = 20;

/** A message with one of its places. */
export interface Doubtful {
  id: string;
  messageKey: string;
  folderId: string;
  uid: number;
}

/**
 * Messages that an older version has misread: they hold characters that it couldn't decode, or are as old as their row,
 * because it took those without a readable date for new. Reads every text.
 */
export function findDoubtful(db: Statements, accountId: string): Doubtful[] {
  const isGarbled = ['text_body', 'html_body', 'subject', 'addresses'].map(
    column => `instr(m.${column}, char(65533)) > 0`,
  );
  // Only keys made from the source qualify, since the key is later compared with what is fetched.
  // The dates differ in days; times 86400 gives seconds, so a row created 4 seconds after its
  // message date matches, and so does a date in the future. Grouping leaves one place for each
  // message.
  return db.all<Doubtful>(
    `SELECT m.id, m.message_key AS messageKey, mf.folder_id AS folderId, mf.uid FROM mail_messages m
     JOIN mail_message_folders mf ON mf.message_id = m.id
     WHERE m.account_id = ? AND m.message_key LIKE 'sha256:%' AND (${isGarbled.join(' OR ')}
       OR (julianday(m.created_at) - julianday(m.message_date)) * 86400 < 10)
     GROUP BY m.id`,
    accountId,
  );
}

interface Context {
  store: MailDatabase;
  helper: MailHelper;
}

/** Reads such messages again, once for each account; answers whether there were any. */
export async function readAgain(context: Context, client: ImapFlow, accountId: string): Promise<boolean> {
  const { store, helper } = context;
  if (!store.get('SELECT 1 FROM mail_accounts WHERE id = ? AND needs_rereading = 1', accountId)) return false;
  const doubtful = await helper.findDoubtful(accountId);
  for (const [folderId, messages] of Map.groupBy(doubtful, message => message.folderId)) {
    const { path } = store.get<FolderRow>('SELECT * FROM mail_folders WHERE id = ?', folderId)!;
    const lock = await client.getMailboxLock(path);
    try {
      for (let start = 0; start < messages.length; start += BATCH_SIZE) {
        const batch = new Map(messages.slice(start, start + BATCH_SIZE).map(one => [one.uid, one]));
        const query = { uid: true, source: true, internalDate: true };
        // No other command may use this client within the loop: imapflow would wait for itself.
        for await (const fetched of client.fetch([...batch.keys()], query, { uid: true })) {
          await rewrite(context, accountId, batch.get(fetched.uid), fetched);
        }
      }
    } finally {
      lock.release();
    }
  }
  store.update('mail_accounts', accountId, { needs_rereading: 0 });
  return doubtful.length > 0;
}

async function rewrite(
  { store, helper }: Context,
  accountId: string,
  known: Doubtful | undefined,
  { source, internalDate: receivedAt }: FetchMessageObject,
): Promise<void> {
  // The UID may hold something else by now, so a different content must not overwrite the row.
  if (!known || !source || messageKeyOf(source) !== known.messageKey) return;
  const { attachmentsDir } = store;
  const { messageKey } = known;
  try {
    const record = await helper.parse(source, { attachmentsDir, accountId, messageKey, receivedAt });
    rewriteMessage(store, known.id, record);
  } catch (error) {
    // An unreadable source leaves the row as it was and lets the others go on; any other error
    // keeps the flag set.
    if (!(error instanceof UnreadableMail)) throw error;
  }
}
