import type { ImapFlow } from 'imapflow';
import { t } from '../../../i18n/index.ts';
import { Refusal } from '../../../shared/refusal.ts';
import type { MailDatabase } from '../database/index.ts';
import type { Connections } from './connections.ts';

/** Puts a sent message into the Sent folder, unless the server, or an earlier attempt, has done so. */
export async function appendToSent(
  store: MailDatabase,
  connections: Connections,
  accountId: string,
  raw: Buffer,
): Promise<void> {
  const path = sentPath(store, accountId);
  if (!path) throw new Refusal(400, t('mail.sentFolder.missing'));
  await connections.use(accountId, async client => {
    const id = messageIdOf(raw);
    if (id && (await search(client, path, id)).length > 0) return;
    const stored = await client.append(path, raw, ['\\Seen'], new Date());
    if (!stored) throw new Refusal(400, t('mail.sentFolder.refused'));
  });
}

/** The UIDs of the messages in the Sent folder that have this Message-ID. */
export async function findInSent(
  store: MailDatabase,
  connections: Connections,
  accountId: string,
  rfcMessageId: string,
): Promise<number[]> {
  const path = sentPath(store, accountId);
  return path ? connections.use(accountId, client => search(client, path, rfcMessageId)) : [];
}

function sentPath(store: MailDatabase, accountId: string): string | undefined {
  return store.get<{ path: string }>(
    "SELECT path FROM mail_folders WHERE account_id = ? AND special_use = '\\Sent' ORDER BY rowid LIMIT 1",
    accountId,
  )?.path;
}

async function search(client: ImapFlow, path: string, rfcMessageId: string): Promise<number[]> {
  const lock = await client.getMailboxLock(path);
  try {
    const found = await client.search({ header: { 'message-id': rfcMessageId } }, { uid: true });
    // "Nothing found" would let the message be sent, or stored, a second time.
    if (!Array.isArray(found)) throw new Error('The server refused to search');
    return found;
  } finally {
    lock.release();
  }
}

/** A long id stands on the line below its name. */
function messageIdOf(raw: Buffer): string | undefined {
  const end = raw.indexOf('\r\n\r\n');
  const head = raw.toString('latin1', 0, end < 0 ? raw.length : end);
  return /^message-id:\s*(<[^<>\s]+>)/im.exec(head)?.[1];
}
