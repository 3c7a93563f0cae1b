import { expect, test, vi } from 'vitest';
import { startBackend } from '../../../testing/backend.ts';
import { hasDovecot, startDovecot } from '../../../testing/dovecot.ts';
import { mail } from '../../../testing/imap/index.ts';
import { addMailAccount, openMailBase, startActions } from '../../../testing/mail.ts';
import type { MailActionType } from '../../shared/records/mail.ts';
import { performAction } from './actions/index.ts';

const WAIT = { timeout: 15_000, interval: 50 };

test.skipIf(!hasDovecot)(
  'fetches, watches and moves mail of a real server',
  { timeout: 60_000 },
  async () => {
    await using server = await startDovecot();
    const base = openMailBase();
    const service = startActions(base);
    const { imap } = service;
    const accountId = addMailAccount(base, { imap_port: server.port, username: server.user, agent_read: 1 });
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
      const { id } = base.store.get<{ id: string }>(
        'SELECT id FROM mail_messages WHERE subject = ?',
        subject,
      )!;
      return performAction(service, type, { accountId, messageIds: [id] });
    };
    try {
      for (const subject of ['A', 'B', 'C']) server.deliver(mail({ subject }));
      await imap.syncAccount(accountId);
      expect(subjects('INBOX')).toBe('A B C');

      imap.start();
      await vi.waitFor(
        () => expect(base.events('mail_account_updated').at(-1).syncStatus).toBe('idle'),
        WAIT,
      );
      server.deliver(mail({ subject: 'D' }));
      await vi.waitFor(() => expect(subjects('INBOX')).toBe('A B C D'), WAIT);
      expect(base.events('mail_message_received')).toMatchObject([{ subject: 'D' }]);

      await act('star', 'A');
      await act('archive', 'B');
      await act('delete', 'C');
      expect([subjects('INBOX'), subjects('Archive'), subjects('Trash')]).toEqual(['A D', 'B', 'C']);
      await act('delete', 'C');
      expect([server.count(), server.count('Archive'), server.count('Trash')]).toEqual([2, 1, 0]);
      expect(base.store.get("SELECT is_starred FROM mail_messages WHERE subject = 'A'")).toEqual({
        is_starred: 1,
      });

      const raw = Buffer.from(mail({ id: '<sent@example.com>' }));
      await imap.appendToSent(accountId, raw);
      await imap.appendToSent(accountId, raw);
      expect(server.count('Sent')).toBe(1);
      expect(await imap.findInSent(accountId, '<sent@example.com>')).toHaveLength(1);
    } finally {
      await imap.stop();
      await base.close();
    }
  },
);

test.skipIf(!hasDovecot)(
  'talks to a server that it can trust, and to no other',
  { timeout: 60_000 },
  async () => {
    await using server = await startDovecot();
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
  },
);
