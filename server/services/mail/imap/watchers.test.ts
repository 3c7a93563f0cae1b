/*
 * Runs the IMAP service against a test server and judges it by the commands that server receives,
 * the rows in the mail database and the events sent out. The server, database and service are
 * shared variables, opened afresh before each test and closed after it. A test that needs another
 * interval or server closes them and opens its own. Since the watcher works in the background, the
 * tests poll for a state instead of expecting it at once.
 */
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ImapServer, mail, startImapServer } from '../../../../testing/imap/index.ts';
import { addMailAccount, openMailBase } from '../../../../testing/mail.ts';
import { PATIENCE } from '../../../../testing/patience.ts';
import { publicConnectionError } from '../connections/failures.ts';
import type { ImapService } from '../types.ts';
import { createImapService } from './index.ts';

let server: ImapServer;
let base: ReturnType<typeof openMailBase>;
let imap: ImapService;

async function open(pollIntervalMs = 5000, without: string[] = []): Promise<void> {
  server = await startImapServer({ without });
  base = openMailBase();
  imap = createImapService(base, { pollIntervalMs });
  addMailAccount(base, { imap_port: server.port });
}

beforeEach(() => open());
afterEach(close);

async function close(): Promise<void> {
  await imap.stop();
  await base.close();
  await server[Symbol.asyncDispose]();
}

const sync = () => imap.syncAccount('mail-1');

test('watches an account until it is told to stop', async () => {
  imap.start();
  imap.watch('mail-1');
  const subjects = () => base.store.all<{ subject: string }>('SELECT subject FROM mail_messages').length;
  await vi.waitFor(() => expect(server.commands).toContain('IDLE'), PATIENCE);
  server.folder('INBOX').add(mail());
  await vi.waitFor(() => expect(subjects()).toBe(1), PATIENCE);
  // The new mail ends the first IDLE, and the loop syncs and then waits again, so the second IDLE
  // proves that the watcher went on.
  await vi.waitFor(
    () => expect(server.commands.filter(command => command === 'IDLE')).toHaveLength(2),
    PATIENCE,
  );
  await imap.unwatch('mail-1');
  // Commands are counted only once no connection is left, so that those of the shutdown itself
  // don't spoil the comparison.
  await vi.waitFor(() => expect(server.connections()).toBe(0), PATIENCE);
  const { length } = server.commands;
  server.folder('INBOX').add(mail());
  await new Promise(resolve => setTimeout(resolve, 100));
  expect(server.commands).toHaveLength(length);
});

test.each([[[]], [['CONDSTORE']]])(
  'misses nothing that comes while it changes from reading to waiting (%j)',
  async without => {
    await close();
    await open(60_000, without);
    // The mail arrives between two connections, where no IDLE can announce it. With an interval of
    // a minute, the check before IDLE has to find it, not the next poll.
    server.before(/^LOGOUT/, () => server.folder('INBOX').add(mail()));
    imap.watch('mail-1');
    await vi.waitFor(() => expect(base.store.all('SELECT id FROM mail_messages')).toHaveLength(1), PATIENCE);
    await vi.waitFor(() => expect(server.commands.at(-1)).toBe('IDLE'), PATIENCE);
  },
);

test('a run that is broken off is no failure of the account', async () => {
  server.fail(/^UID FETCH/, 'silence');
  server.folder('INBOX').add(mail());
  // Catching here turns the rejection into a value, so it isn't unhandled while the test still
  // waits.
  const run = sync().catch(error => error);
  await vi.waitFor(() => expect(server.commands.at(-1)).toMatch(/^UID FETCH/), PATIENCE);
  await imap.unwatch('mail-1');
  expect(await run).toBeInstanceOf(Error);
  // A shut connection sets the status back to idle without counting as a finished sync, so
  // `last_sync_at` stays null.
  expect(base.store.get('SELECT sync_status, last_error, last_sync_at FROM mail_accounts')).toEqual({
    sync_status: 'idle',
    last_error: null,
    last_sync_at: null,
  });
  await sync();
});

test('asks a server that has refused the password only when the user does', async () => {
  await close();
  await open(20);
  base.secrets.save('mail-1', 'wrong');
  const logins = () => server.commands.filter(command => command.startsWith('LOGIN')).length;
  imap.watch('mail-1');
  await vi.waitFor(() => expect(logins()).toBe(1), PATIENCE);
  // Ten intervals of 20 ms pass; after an ordinary failure the watcher would have logged in again
  // by then.
  await new Promise(resolve => setTimeout(resolve, 200));
  expect(logins()).toBe(1);
  await expect(sync()).rejects.toThrow();
  expect(logins()).toBe(2);
  base.secrets.save('mail-1', 'secret');
  await sync();
  // A sync by itself never sends IDLE, so this shows that the watcher has left its hour-long
  // pause.
  await vi.waitFor(() => expect(server.commands).toContain('IDLE'), PATIENCE);
});

test('tries again after any other failure', async () => {
  await close();
  await open(20);
  server.fail(/^(SELECT|IDLE)/, 'lost before', { always: true });
  imap.watch('mail-1');
  // Each failed run sends two events, syncing and error, so a fifth one means a third attempt.
  await vi.waitFor(() => expect(base.events('mail_account_updated').length).toBeGreaterThan(4), PATIENCE);
  server.recover();
  await vi.waitFor(() => expect(server.commands.at(-1)).toBe('IDLE'), PATIENCE);
});

test('a server that talks on without letting anybody in ends the test of a connection', async () => {
  const talker = createServer(socket => {
    socket.write('* OK hello\r\n');
    // Steady traffic keeps the connection from ever falling silent, so only a limit on the whole
    // login can end it.
    const talk = setInterval(() => socket.write('* OK wait\r\n'), 5);
    socket.on('error', () => {}).on('close', () => clearInterval(talk));
  }).listen(0, '127.0.0.1');
  await once(talker, 'listening');
  base.store.run('UPDATE mail_accounts SET imap_port = ?', (talker.address() as AddressInfo).port);
  const patient = createImapService(base, { loginTimeoutMs: 100 });
  const failure = await patient.testAccount('mail-1').catch(error => error);
  expect(publicConnectionError(failure, 'IMAP').message).toContain('no answer in time');
  talker.close();
  // The server's close event waits for its open sockets, so this also requires the client to have
  // hung up.
  await once(talker, 'close');
});
