import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { ParentPort } from '../../lifecycle/parentPort.ts';
import { Lines } from '../../shared/lines.ts';
import { recoverActions, resumeActions } from './actions/index.ts';
import { createProxyResolver } from './connections/proxy.ts';
import { MailSecrets } from './connections/secrets.ts';
import { MailDatabase } from './database/index.ts';
import { createMailHelper } from './helper/index.ts';
import { createImapService } from './imap/index.ts';
import { UNFINISHED } from './mime/attachmentFile.ts';
import { Outbox } from './outbox/index.ts';
import { tellCutOff } from './outbox/tellCutOff.ts';
import type { MailBase, MailService } from './types.ts';
import { cleanupUploads } from './uploads.ts';

/**
 * Opens the mail of a data directory, goes on with what was left undone, and watches every enabled account. `onDamage` is
 * called whenever the database turns out to be damaged.
 */
export function createMailService(
  dataDir: string,
  parentPort: ParentPort | null,
  onDamage?: () => void,
): MailService {
  const store = new MailDatabase(dataDir, onDamage);
  try {
    const secrets = new MailSecrets(dataDir);
    const base: MailBase = {
      store,
      secrets,
      helper: createMailHelper(store.file, undefined, onDamage),
      proxy: createProxyResolver(parentPort),
    };
    const resume = (accountId: string) => void resumeActions(mail, accountId).catch(() => {});
    const imap = createImapService(base, { onInStep: resume });
    const outbox = new Outbox(base, imap);
    const mail: MailService = { ...base, imap, outbox, draftSends: new Lines(), operations: new Lines() };
    cleanupUploads(store);
    rmSync(join(store.attachmentsDir, UNFINISHED), { recursive: true, force: true });
    outbox.recoverInterrupted();
    recoverActions(mail);
    imap.start();
    sendQueued(mail);
    // Nobody watches these.
    const disabled = store.all<{ id: string }>('SELECT id FROM mail_accounts WHERE enabled = 0');
    for (const { id } of disabled) resume(id);
    return mail;
  } catch (error) {
    store.close();
    throw error;
  }
}

/** Sends what never reached a server. What has failed, or may have arrived, waits for the user. */
function sendQueued({ store, outbox }: MailService): void {
  const queued = "SELECT id FROM mail_outbox WHERE status = 'queued' ORDER BY created_at";
  for (const { id } of store.all<{ id: string }>(queued)) {
    outbox
      .send(id)
      // Nobody waits for its outcome any more.
      .catch(() => tellCutOff(outbox.get(id)))
      .catch(() => {});
  }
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
