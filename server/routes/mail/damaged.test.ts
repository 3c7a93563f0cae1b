import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { startBackend } from '../../../testing/backend.ts';
import { addMailAccount } from '../../../testing/mail.ts';
import { PATIENCE } from '../../../testing/patience.ts';
import { MailSecrets } from '../../services/mail/connections/secrets.ts';
import { MailDatabase } from '../../services/mail/database/index.ts';

const NOW = '2026-03-01T10:00:00.000Z';

/** A mailbox with a draft, a mail that waits for the user, and so many mails that they fill most of the file. */
function fillMailbox(dataDir: string): string {
  const store = new MailDatabase(dataDir);
  const secrets = new MailSecrets(dataDir);
  addMailAccount({ store, secrets } as Parameters<typeof addMailAccount>[0], { enabled: 0 });
  const times = { created_at: NOW, updated_at: NOW };
  store.insert('mail_drafts', { id: 'd', account_id: 'mail-1', subject: 'Half a letter', ...times });
  store.insert('mail_outbox', {
    ...{ id: 'o', account_id: 'mail-1', draft_id: 'd', subject: 'Waits', rfc_message_id: '<o>' },
    ...{ raw_mime: Buffer.from('Subject: Waits'), envelope_json: '{}', status: 'failed', ...times },
  });
  for (let at = 0; at < 300; at++) {
    store.insert('mail_messages', {
      ...{ id: `m${at}`, account_id: 'mail-1', message_key: `${at}`, message_date: NOW, ...times },
      text_body: `word${at} `.repeat(300),
    });
  }
  store.close();
  return store.file;
}

const damages: [string, (bytes: Buffer) => Buffer][] = [
  ['cut short', bytes => bytes.subarray(0, bytes.length / 2)],
  ['overwritten at its beginning', bytes => bytes.fill('no page', 0, 4096)],
  ['overwritten in its middle', bytes => bytes.fill('no page', bytes.length >> 1, bytes.length - 9999)],
];

test.each(damages)(
  'a mail database that was %s is kept, and with it what no server has',
  async (_how, damage) => {
    let damaged: Uint8Array = Buffer.alloc(0);
    await using backend = await startBackend({
      prepare(dataDir) {
        const file = fillMailbox(dataDir);
        damaged = damage(readFileSync(file));
        writeFileSync(file, damaged);
      },
    });
    const ask = (path: string) => backend.json(`/api/mail${path}`);
    const folder = join(backend.dataDir, 'mail');
    await ask('/threads?query=word250');
    const { faults } = await vi.waitFor(async () => {
      const answer = await ask('/accounts');
      expect(answer.faults).toHaveLength(1);
      return answer;
    }, PATIENCE);
    const [name] = readdirSync(folder).filter(name => /^mail\.db\.damaged-\d+$/.test(name));
    expect(faults[0]).toContain(join(folder, name!));
    expect(readFileSync(join(folder, name!)).equals(damaged)).toBe(true);
    expect((await ask('/accounts')).accounts).toMatchObject([{ id: 'mail-1' }]);
    expect((await ask('/drafts')).drafts).toMatchObject([{ subject: 'Half a letter' }]);
    expect((await ask('/outbox')).outbox).toMatchObject([{ subject: 'Waits', status: 'failed' }]);
    expect((await backend.json('/health/detailed')).components.mail).toEqual({ status: 'up', faults });
  },
);

test('an emptied mail database is told like a damaged one, and what its log holds is taken over', async () => {
  await using backend = await startBackend({
    prepare(dataDir) {
      const store = new MailDatabase(dataDir);
      const secrets = new MailSecrets(dataDir);
      addMailAccount({ store, secrets } as Parameters<typeof addMailAccount>[0], { enabled: 0 });
      // As a killed backend leaves it.
      const log = readFileSync(`${store.file}-wal`);
      store.close();
      writeFileSync(`${store.file}-wal`, log);
      writeFileSync(store.file, '');
    },
  });
  const { accounts, faults } = await backend.json('/api/mail/accounts');
  expect(accounts).toMatchObject([{ id: 'mail-1' }]);
  expect(faults).toEqual([expect.stringContaining('mail.db.damaged-')]);
});

test('a damaged password is told as such, when mail is fetched and when it is sent', async () => {
  await using backend = await startBackend({
    prepare(dataDir) {
      fillMailbox(dataDir);
      writeFileSync(join(dataDir, 'mail', 'secrets', 'mail-1.json'), '{"version":1,"ciph');
    },
  });
  const reason = 'The stored mail password can’t be read; enter it again';
  await backend.json('/api/mail/accounts/mail-1/sync', { method: 'POST' });
  await backend.json('/api/mail/outbox/o/retry', { method: 'POST' });
  const { accounts } = await backend.json('/api/mail/accounts');
  const { outbox } = await backend.json('/api/mail/outbox');
  expect([accounts[0].lastError, outbox[0].error]).toEqual([reason, reason]);
});

test('a file that is no mail database, and a damaged key, are named and kept', async () => {
  await using backend = await startBackend({
    prepare(dataDir) {
      mkdirSync(join(dataDir, 'mail', 'secrets'), { recursive: true });
      writeFileSync(join(dataDir, 'mail', 'mail.db'), 'no database '.repeat(1000));
      writeFileSync(join(dataDir, 'mail', 'secrets', '.local-key'), 'short');
    },
  });
  const { accounts, faults } = await backend.json('/api/mail/accounts');
  expect(accounts).toEqual([]);
  expect(faults).toEqual([
    expect.stringContaining('mail.db.damaged-'),
    expect.stringContaining('.local-key.damaged-'),
  ]);
  for (const fault of faults) expect(existsSync(/\/\S+damaged-\d+/.exec(fault)![0])).toBe(true);
});
