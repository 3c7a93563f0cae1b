import type { ParentPort } from '../../lifecycle/parentPort.ts';
import { createProxyResolver } from './connections/proxy.ts';
import { MailSecrets } from './connections/secrets.ts';
import { MailDatabase } from './database/index.ts';
import { createMailHelper } from './helper/index.ts';
import { createImapService } from './imap/index.ts';
import { Lines } from './lines.ts';
import { Outbox } from './outbox/index.ts';
import type { MailBase, MailService } from './types.ts';
import { cleanupUploads } from './uploads.ts';

/** Opens the mail of a data directory, goes on with what was left undone, and watches every enabled account. */
export function createMailService(dataDir: string, parentPort: ParentPort | null): MailService {
  const store = new MailDatabase(dataDir);
  try {
    const secrets = new MailSecrets(dataDir);
    const base: MailBase = {
      store,
      secrets,
      helper: createMailHelper(store.file),
      proxy: createProxyResolver(parentPort),
    };
    const imap = createImapService(base);
    const mail: MailService = { ...base, imap, outbox: new Outbox(base, imap), draftSends: new Lines() };
    cleanupUploads(store);
    mail.outbox.recoverInterrupted();
    imap.start();
    return mail;
  } catch (error) {
    store.close();
    throw error;
  }
}

export async function stopMailService({ imap, outbox, proxy, helper, store }: MailService): Promise<void> {
  const ends = await Promise.allSettled([imap.stop(), outbox.stop()]);
  proxy.close();
  await helper.end();
  store.close();
  const failure = ends.find(end => end.status === 'rejected');
  if (failure) throw failure.reason;
}
