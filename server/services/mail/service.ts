import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { ParentPort } from '../../lifecycle/parentPort.ts';
import { Lines } from '../../shared/lines.ts';
import { processOperation } from './actions.ts';
import { createProxyResolver } from './connections/proxy.ts';
import { MailSecrets } from './connections/secrets.ts';
import { MailDatabase } from './database/index.ts';
import { createMailHelper } from './helper/index.ts';
import { createImapService } from './imap/index.ts';
import { UNFINISHED } from './mime/attachmentFile.ts';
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
    const outbox = new Outbox(base, imap);
    const mail: MailService = { ...base, imap, outbox, draftSends: new Lines(), operations: new Lines() };
    cleanupUploads(store);
    rmSync(join(store.attachmentsDir, UNFINISHED), { recursive: true, force: true });
    outbox.recoverInterrupted();
    imap.start();
    resume(mail);
    return mail;
  } catch (error) {
    store.close();
    throw error;
  }
}

/** Goes on with what never reached a server. What has failed, or may have arrived, waits for the user. */
function resume(mail: MailService): void {
  const queued = (table: 'mail_outbox' | 'mail_operations') =>
    mail.store.all<{ id: string }>(`SELECT id FROM ${table} WHERE status = 'queued' ORDER BY created_at`);
  // The outcome of each is stored with it.
  for (const { id } of queued('mail_outbox')) mail.outbox.send(id).catch(() => {});
  for (const { id } of queued('mail_operations')) processOperation(mail, id).catch(() => {});
}

export async function stopMailService(mail: MailService): Promise<void> {
  const { imap, outbox, draftSends, operations, proxy, helper, store } = mail;
  const ends = await Promise.allSettled([imap.stop(), outbox.stop()]);
  await Promise.all([draftSends.ended(), operations.ended()]);
  proxy.close();
  await helper.end();
  store.close();
  const failure = ends.find(end => end.status === 'rejected');
  if (failure) throw failure.reason;
}
