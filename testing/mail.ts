/*
 * Sets up the server's mail services for tests on a temporary folder, with the helper's work done
 * in the same process. `openMailBase` comes first, since `addMailAccount` writes to the store and
 * secrets it returns and `startActions` builds the IMAP service upon them. Events are gathered
 * until `close`, which also deletes the folder.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { addListener } from '../server/events/sse.ts';
import { recoverActions, resumeActions } from '../server/services/mail/actions/index.ts';
import { createProxyResolver } from '../server/services/mail/connections/proxy.ts';
import { MailSecrets } from '../server/services/mail/connections/secrets.ts';
import { MailDatabase } from '../server/services/mail/database/index.ts';
import type { MailHelper } from '../server/services/mail/helper/index.ts';
import { mailOperations } from '../server/services/mail/helper/operations.ts';
import { createImapService } from '../server/services/mail/imap/index.ts';
import type { MailBase, MailService } from '../server/services/mail/types.ts';
import { Lines } from '../server/shared/lines.ts';
import type { LiveEventName } from '../server/shared/records/liveEvents.ts';

/** The parts of mail that everything else is built on, over a fresh folder, with what they have told the page. */
export function openMailBase() {
  const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-mail-'));
  const events: { event: LiveEventName; data: any }[] = [];
  // Listens before the database is opened, so that events from its opening would be gathered too.
  const stopListening = addListener((event, data) => events.push({ event, data }));
  const store = new MailDatabase(dataDir);
  const mail: MailBase = {
    store,
    helper: helpAtOnce(store),
    secrets: new MailSecrets(dataDir),
    proxy: createProxyResolver(null),
  };
  return {
    ...mail,
    dataDir,
    // Within the arrow function, `events` is the array above, not this method.
    events: (name: LiveEventName) => events.filter(({ event }) => event === name).map(({ data }) => data),
    async close() {
      stopListening();
      // The helper reads from the store, so it ends first; the folder goes last, when the database
      // no longer has it open.
      await mail.helper.end();
      mail.store.close();
      rmSync(dataDir, { recursive: true });
    },
  };
}

/** What takes the user's actions to the IMAP server. */
export function startActions(base: MailBase): MailService {
  // `service` is assigned only on the next line. That works as long as the callback runs later,
  // not while the IMAP service is being created.
  const imap = createImapService(base, { onInStep: id => void resumeActions(service, id).catch(() => {}) });
  const service = { ...base, imap, operations: new Lines() } as unknown as MailService;
  recoverActions(service);
  return service;
}

/** Does without a thread, which takes longer to start than most tests. */
function helpAtOnce(store: MailDatabase): MailHelper {
  const { parseMime, findThreads, readThread, readCopies, findDoubtful, planThreads } = mailOperations(
    () => store,
  );
  return {
    parse: parseMime,
    // `async` turns an error thrown by the operation into a rejected promise, as a caller of a
    // real helper would expect.
    findThreads: async search => findThreads(search),
    readThread: async threadId => readThread(threadId),
    readCopies: async folderId => readCopies(folderId),
    findDoubtful: async accountId => findDoubtful(accountId),
    planThreads: async accountId => planThreads(accountId),
    end: async () => {},
  };
}

/** Stores an account as the settings would; its id is `mail-1` unless another is given. */
export function addMailAccount({ store, secrets }: MailBase, columns: object = {}): string {
  const now = new Date().toISOString();
  // `columns` is spread last and wins. Address, password and host fit `startImapServer`, so a test
  // mostly has to give its `imap_port`.
  const row: Record<string, string | number> = {
    id: 'mail-1',
    email: 'ann@example.com',
    username: 'ann@example.com',
    display_name: 'Ann',
    imap_host: '127.0.0.1',
    imap_port: 1,
    imap_security: 'none',
    imap_tls: 0,
    smtp_host: '127.0.0.1',
    smtp_port: 1,
    smtp_tls: 0,
    created_at: now,
    updated_at: now,
    ...columns,
  };
  store.insert('mail_accounts', row);
  // Saved under the id of the finished row, so an id given in `columns` gets its password as well.
  secrets.save(String(row.id), 'secret');
  return String(row.id);
}
