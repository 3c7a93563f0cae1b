import type { ImapFlow } from 'imapflow';
import type { MailDatabase } from '../database/index.ts';
import type { FolderRow } from '../database/rows.ts';
import { isInbox } from './folders.ts';

/** Whether the selected inbox has changed since it was last read: the server tells only what happens from now on. */
export async function hasNews(store: MailDatabase, client: ImapFlow, accountId: string): Promise<boolean> {
  const inbox = store
    .all<FolderRow>('SELECT * FROM mail_folders WHERE account_id = ?', accountId)
    .find(isInbox);
  if (!inbox || !client.mailbox) return false;
  const { highestModseq, uidNext, uidValidity } = client.mailbox;
  if (String(uidValidity) !== inbox.uid_validity) return true;
  if (highestModseq && inbox.highest_modseq) return highestModseq.toString() !== inbox.highest_modseq;
  const next = inbox.last_uid + 1;
  if (uidNext <= next) return false;
  // The newest mail may have been deleted before it was read. The range always takes in the last one that is there.
  const found = await client.search({ uid: `${next}:*` }, { uid: true });
  return Array.isArray(found) && found.some(uid => uid >= next);
}
