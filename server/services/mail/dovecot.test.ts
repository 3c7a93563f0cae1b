/*
 * Runs the mail service against a real Dovecot; each test is skipped where hasDovecot is false.
 * The first test calls the service in this process and compares its database with the counts on
 * the server. The other two go through the HTTP API of a started backend: one checks which
 * certificates are accepted, the other kills a backend that has actions waiting and follows what
 * its successor does with them. That last test also signs in with a plain IMAP client, so the
 * result is read from the server and not from the backend's own records.
 */
import { ImapFlow } from 'imapflow';
import { expect, test, vi } from 'vitest';
import { startBackend } from '../../../testing/backend.ts';
import { hasDovecot, startDovecot } from '../../../testing/dovecot.ts';
import { mail } from '../../../testing/imap/index.ts';
import { addMailAccount, openMailBase, startActions } from '../../../testing/mail.ts';
import { PATIENCE } from '../../../testing/patience.ts';
import type { MailActionType } from '../../shared/records/mail.ts';
import { performAction } from './actions/index.ts';

/** As another mail program of the user. */
async function connect({
  port,
  user,
  pass,
}: {
  port: number;
  user: string;
  pass: string;
}): Promise<ImapFlow> {
  const auth = { user, pass };
  const client = new ImapFlow({
    host: '127.0.0.1',
    port,
    auth,
    secure: false,
    doSTARTTLS: false,
    logger: false,
  });
  await client.connect();
  return client;
}

test.skipIf(!hasDovecot)('fetches, watches and moves mail of a real server', async () => {
  await using server = await startDovecot();
  const base = openMailBase();
  const service = startActions(base);
  const { imap } = service;
  const accountId = addMailAccount(base, { imap_port: server.port, username: server.user, agent_read: 1 });
  // Reads the local database, not the server: the sorted subjects of one folder, joined by spaces,
  // so an empty folder gives ''. What the server holds is asked separately with server.count.
  const subjects = (folder: string) =>
    base.store
      .all<{ subject: string }>(
        `SELECT m.subject FROM mail_messages m JOIN mail_message_folders mf ON mf.message_id = m.id
         JOIN mail_folders f ON f.id = mf.folder_id WHERE f.path = ? ORDER BY m.subject`,
        folder,
      )
      .map(({ subject }) => subject)
      .join(' ');
  const act = (type: MailActionType, subject: string) => {
    // The mail is found by its subject alone, in whatever folder it lies, so each subject may be
    // used just once in this test.
    const { id } = base.store.get<{ id: string }>('SELECT id FROM mail_messages WHERE subject = ?', subject)!;
    return performAction(service, type, { accountId, messageIds: [id] });
  };
  try {
    for (const subject of ['A', 'B', 'C']) server.deliver(mail({ subject }));
    await imap.syncAccount(accountId);
    expect(subjects('INBOX')).toBe('A B C');

    imap.start();
    // D must not be delivered before the account is idle. No syncAccount call follows it, so only
    // the running service can bring it in.
    await vi.waitFor(
      () => expect(base.events('mail_account_updated').at(-1).syncStatus).toBe('idle'),
      PATIENCE,
    );
    server.deliver(mail({ subject: 'D' }));
    await vi.waitFor(() => expect(subjects('INBOX')).toBe('A B C D'), PATIENCE);
    // Matching against an array also checks its length: A, B and C came with the first sync and
    // have raised no event of this kind.
    expect(base.events('mail_message_received')).toMatchObject([{ subject: 'D' }]);

    await act('star', 'A');
    await act('archive', 'B');
    await act('delete', 'C');
    expect([subjects('INBOX'), subjects('Archive'), subjects('Trash')]).toEqual(['A D', 'B', 'C']);
    // C already lies in the trash, and deleting it there removes it for good. Hence the server
    // counts 2 in the inbox (A and D), 1 in the archive and 0 in the trash.
    await act('delete', 'C');
    expect([server.count(), server.count('Archive'), server.count('Trash')]).toEqual([2, 1, 0]);
    expect(base.store.get("SELECT is_starred FROM mail_messages WHERE subject = 'A'")).toEqual({
      is_starred: 1,
    });

    const raw = Buffer.from(mail({ id: '<sent@example.com>' }));
    // The same bytes are appended twice, with one Message-ID. The second call must notice the copy
    // that is there, or the folder would hold two.
    await imap.appendToSent(accountId, raw);
    await imap.appendToSent(accountId, raw);
    expect(server.count('Sent')).toBe(1);
    expect(await imap.findInSent(accountId, '<sent@example.com>')).toHaveLength(1);
  } finally {
    // The service goes first, as it works on the database that the next line closes.
    await imap.stop();
    await base.close();
  }
});

test.skipIf(!hasDovecot)('talks to a server that it can trust, and to no other', async () => {
  await using server = await startDovecot();
  // Starts a backend of its own for each environment, since Node reads NODE_EXTRA_CA_CERTS only
  // when a process starts.
  const tryBoth = async (env: Record<string, string>) => {
    await using backend = await startBackend({ env });
    const answers = [];
    for (const [imapSecurity, imapPort] of [
      ['tls', server.tlsPort],
      ['starttls', server.port],
    ] as const) {
      const body = {
        email: `${imapSecurity}@example.com`,
        password: server.pass,
        imapHost: '127.0.0.1',
        imapPort,
        imapSecurity,
        smtpHost: '127.0.0.1',
        enabled: false,
      };
      const { account } = await backend.json('/api/mail/accounts', { body });
      const sync = await backend.json(`/api/mail/accounts/${account.id}/sync`, { method: 'POST' });
      const test = await backend.json(`/api/mail/accounts/${account.id}/test`, { method: 'POST' });
      // The second value says whether the connection test failed over the IMAP certificate.
      // Without an error, the pattern is tried on the text 'undefined' and gives false, so [true,
      // false] is a server that was accepted.
      answers.push([sync.success, /^IMAP.*certificate/.test(test.error)]);
    }
    return answers;
  };
  expect(await tryBoth({ NODE_EXTRA_CA_CERTS: server.certificate })).toEqual([
    [true, false],
    [true, false],
  ]);
  expect(await tryBoth({})).toEqual([
    [false, true],
    [false, true],
  ]);
});

test.skipIf(!hasDovecot)(
  'each customer gets their own answer, and what was done while the server was away is as last wished',
  async () => {
    await using server = await startDovecot();
    const others = await connect(server);
    await others.mailboxCreate('Suppliers');
    await others.append('Suppliers', mail({ subject: 'Cloth' }));
    await others.append('Suppliers', mail({ subject: 'Poles' }));
    await others.logout();
    // Both mails have the same subject but different senders. If they were mixed up, a reply to
    // one would be addressed to the sender of the other.
    for (const from of ['Bob <bob@b.example>', 'Cy <cy@c.example>'])
      server.deliver(mail({ subject: 'Invoice', from }));
    for (const subject of ['Old', 'News']) server.deliver(mail({ subject }));

    const first = await startBackend();
    // A variable, because ask and all helpers built on it have to reach the second backend once
    // the first is killed.
    let backend = first;
    const ask = (path: string, body?: object) => backend.json(`/api/mail${path}`, body && { body });
    const login = { email: server.user, password: server.pass, imapHost: '127.0.0.1', smtpHost: '127.0.0.1' };
    const { account } = await ask('/accounts', { ...login, imapPort: server.port, imapSecurity: 'none' });
    const threads = async (query = ''): Promise<any[]> => (await ask(`/threads?query=${query}`)).items;
    // Six threads: Cloth and Poles, the two invoices, Old and News. The equal subjects of the
    // invoices must not join them into one.
    await vi.waitFor(async () => expect(await threads()).toHaveLength(6), PATIENCE);

    const accountId = account.id;
    const invoices = await threads('subject:invoice');
    expect(invoices).toHaveLength(2);
    for (const { messageId, from } of invoices) {
      const { draft } = await ask('/drafts', { accountId, mode: 'reply', messageId });
      expect(draft.to).toEqual(from);
    }

    const folders = async (): Promise<any[]> => (await ask(`/accounts/${accountId}/folders`)).folders;
    const folder = async (path: string) => (await folders()).find(folder => folder.path === path)?.id;
    const act = async (type: string, subject: string, more = {}) => {
      const [{ messageId }] = await threads(`subject:${subject}`);
      const { operation } = await ask(`/actions/${type}`, { accountId, messageIds: [messageId], ...more });
      return operation.status;
    };
    const [archive, suppliers] = [await folder('Archive'), await folder('Suppliers')];
    await server.stop();
    expect(await act('delete', 'old')).toBe('queued');
    // Wishes that overtake each other: News is sent to Suppliers and then to Archive, so it must
    // end in Archive. Poles is marked read and then unread, so only its star may remain.
    await act('move', 'news', { destinationFolderId: suppliers });
    await act('move', 'news', { destinationFolderId: archive });
    await act('delete', 'cloth', { folderId: suppliers });
    await act('star', 'poles');
    await act('read', 'poles');
    await act('read', 'poles', { value: false });
    expect((await threads('subject:news'))[0].unfinished.status).toBe('queued');
    // SIGKILL leaves the process no moment to tidy up. The second backend knows of the waiting
    // actions only what already lies in the data directory.
    await first.stop('SIGKILL');

    await server.start();
    const program = await connect(server);
    await using second = await startBackend({ dataDir: first.dataDir });
    backend = second;
    // Cloth and Poles were acted on under the old folder name, so their actions have to find them
    // in Partners too.
    await program.mailboxRename('Suppliers', 'Partners');
    const held = async (path: string) => {
      // The lock also selects the mailbox for the fetch. It is released in any case, or the next
      // attempt would wait for it forever.
      const lock = await program.getMailboxLock(path);
      try {
        const found = await program.fetchAll('1:*', { envelope: true, flags: true });
        return found
          .map(({ envelope, flags }) =>
            [envelope?.subject, ...[...flags!].filter(flag => flag !== '\\Recent')].join(' '),
          )
          .sort();
      } finally {
        lock.release();
      }
    };
    await vi.waitFor(
      async () => {
        const places = ['INBOX', 'Archive', 'Partners', 'Trash'];
        const found = [];
        for (const path of places) found.push((await held(path)).join(', '));
        expect(found).toEqual(['Invoice, Invoice', 'News', 'Poles \\Flagged', 'Cloth, Old']);
      },
      { timeout: 90_000, interval: 500 },
    );
    await vi.waitFor(
      async () => expect((await folders()).map(({ path }) => path)).not.toContain('Suppliers'),
      PATIENCE,
    );
    expect((await threads()).filter(thread => thread.unfinished)).toEqual([]);
    await program.logout();
  },
);
