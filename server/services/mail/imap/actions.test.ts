/*
 * Runs the IMAP service against a test server and a database of its own. A test usually puts mails
 * into the server's folders, syncs so that the database knows them, applies actions through `act`,
 * and compares what the server holds afterwards. `server`, `base` and `imap` are shared by the
 * helpers and replaced for each test; a test that needs other server options or a shorter poll
 * interval closes them and opens new ones first.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ImapServer, mail, startImapServer } from '../../../../testing/imap/index.ts';
import { addMailAccount, openMailBase } from '../../../../testing/mail.ts';
import type { MailActionType, MailOperation, MailOperationPayload } from '../../../shared/records/mail.ts';
import { HopelessAction } from '../hopelessAction.ts';
import type { ImapService } from '../types.ts';
import { createImapService } from './index.ts';

let server: ImapServer;
let base: ReturnType<typeof openMailBase>;
let imap: ImapService;

async function open(
  options: Parameters<typeof startImapServer>[0] = {},
  pollIntervalMs = 5000,
): Promise<void> {
  server = await startImapServer(options);
  base = openMailBase();
  imap = createImapService(base, { pollIntervalMs });
  // The account needs the port of the running server, so this comes last.
  addMailAccount(base, { imap_port: server.port });
}

// Wrapped, because Vitest hands a hook its test context, which `open` would take for the server's
// options.
beforeEach(() => open());
afterEach(close);

/**
 * The service stops first, while its database and server are still there. Tests that call this
 * midway have to open again, as the hook closes once more at the end.
 */
async function close(): Promise<void> {
  await imap.stop();
  await base.close();
  await server[Symbol.asyncDispose]();
}

async function reopen(options: Parameters<typeof startImapServer>[0]): Promise<void> {
  await close();
  await open(options);
}

const sync = () => imap.syncAccount('mail-1');
/**
 * Throws where no row matches, so a mail has to be synced before its subject can be used in `act`.
 */
const idOf = (table: 'mail_messages' | 'mail_folders', column: string, value: string): string =>
  base.store.get<{ id: string }>(`SELECT id FROM ${table} WHERE ${column} = ?`, value)!.id;
const message = (subject: string) => idOf('mail_messages', 'subject', subject);
const folder = (path: string) => idOf('mail_folders', 'path', path);

/**
 * Hands an operation straight to the service and passes its failure on to the test. An `attempts`
 * above 1 plays a retry, of which nobody knows how far the earlier attempt got.
 */
function act(
  type: MailActionType,
  subjects: string[],
  payload: Partial<MailOperationPayload> = {},
  attempts = 1,
): Promise<void> {
  const messageIds = subjects.map(message);
  return imap.applyOperation({
    account_id: 'mail-1',
    type,
    payload_json: JSON.stringify({ messageIds, ...payload }),
    attempts,
  } as MailOperation);
}

/** The subjects in each folder of the server that holds any. */
function held(): Record<string, string[]> {
  // A missing or empty folder is left out, so `{ INBOX: ['A'] }` also says that the other four
  // hold nothing.
  const paths = ['INBOX', 'Archive', 'All', 'Sent', 'Trash'].filter(
    path => server.folder(path)?.mails.length,
  );
  const subject = (raw: Buffer) => /^Subject: (.*)$/m.exec(raw.toString())![1]!.trim();
  return Object.fromEntries(
    paths.map(path => [path, server.folder(path).mails.map(({ raw }) => subject(raw))]),
  );
}

test('marks, moves, archives and deletes', async () => {
  for (const subject of ['A', 'B', 'C', 'D']) server.folder('INBOX').add(mail({ subject }));
  await sync();
  await act('read', ['A', 'B']);
  await act('star', ['A']);
  await act('read', ['B'], { value: false });
  expect(server.folder('INBOX').mails.map(({ flags }) => [...flags])).toEqual([
    ['\\Seen', '\\Flagged'],
    [],
    [],
    [],
  ]);
  await act('archive', ['B']);
  await act('move', ['C'], { destinationFolderId: folder('Sent'), folderId: folder('INBOX') });
  await act('delete', ['D']);
  expect(held()).toEqual({ INBOX: ['A'], Archive: ['B'], Sent: ['C'], Trash: ['D'] });
  // C already lies in Sent and stays there. D lies in the trash since its first deletion, so the
  // second one destroys it. The test doesn't sync in between: the database has to know the new
  // places by itself.
  await act('move', ['C'], { destinationFolderId: folder('Sent') });
  await act('delete', ['D']);
  expect(held()).toEqual({ INBOX: ['A'], Archive: ['B'], Sent: ['C'] });
  expect(base.store.all('SELECT subject FROM mail_messages ORDER BY subject')).toHaveLength(3);
});

test('acts on every copy where the user sees one', async () => {
  await reopen({ folders: { INBOX: [], All: ['\\All'], Archive: ['\\Archive'], Trash: ['\\Trash'] } });
  const raw = mail({ subject: 'A' });
  // The two equal mails in the inbox become one local message with two UIDs there, and an action
  // has to reach both.
  for (const path of ['INBOX', 'INBOX', 'All']) server.folder(path).add(raw);
  server.folder('INBOX').add(mail({ subject: 'B' }));
  await sync();
  await act('read', ['A']);
  for (const path of ['INBOX', 'All']) expect(server.folder(path).mails[0]!.flags).toContain('\\Seen');
  await act('delete', ['A']);
  await act('archive', ['B']);
  // Both inbox copies of A go to the trash, while the one in the folder of all mail isn't a place
  // to take it from. B lands in All because that is preferred to Archive when archiving.
  expect(held()).toEqual({ All: ['A', 'B'], Trash: ['A', 'A'] });
});

// The connection breaks before or after the server has moved the mail, and the client can't tell
// which.
test.each(['lost before', 'lost after'] as const)(
  'deletes nothing for good in a retry (%s)',
  async mishap => {
    server.folder('INBOX').add(mail({ subject: 'A' }));
    await sync();
    server.fail(/^UID MOVE/, mishap);
    // The failure mustn't count as hopeless, or there would be no retry.
    await expect(act('delete', ['A'])).rejects.not.toBeInstanceOf(HopelessAction);
    await sync();
    await act('delete', ['A'], {}, 2);
    // By now A is known to lie in the trash, where a first attempt would destroy it. A repeated
    // one has to leave it alone.
    await act('delete', ['A'], {}, 3);
    expect(held()).toEqual({ Trash: ['A'] });
  },
);

test('removes nothing that the server refused to move', async () => {
  // These are the three ways to move: MOVE itself, a copy followed by removing just those UIDs,
  // and a copy followed by removing whatever is marked as deleted. A refusal has to leave the mail
  // in place in each of them.
  for (const without of [[], ['MOVE'], ['MOVE', 'UIDPLUS']]) {
    await reopen({ without });
    server.folder('INBOX').add(mail({ subject: 'A' }));
    await sync();
    server.fail(/^UID (MOVE|COPY)/, 'refused');
    await expect(act('archive', ['A'])).rejects.toThrow();
    expect(held()).toEqual({ INBOX: ['A'] });
    await act('archive', ['A']);
    expect(held()).toEqual({ Archive: ['A'] });
  }
});

test('spares other messages that are marked as deleted', async () => {
  await reopen({ without: ['MOVE', 'UIDPLUS'] });
  server.folder('INBOX').add(mail({ subject: 'A' }));
  server.folder('INBOX').add(mail({ subject: 'B' }), ['\\Deleted']);
  await sync();
  await act('delete', ['A']);
  expect(held()).toEqual({ INBOX: ['B'], Trash: ['A'] });
  // B's mark is taken off while A is removed, so it has to be back afterwards.
  expect([...server.folder('INBOX').mails[0]!.flags]).toEqual(['\\Deleted']);
});

test('touches no other message after the folder was numbered anew', async () => {
  const wanted = server.folder('INBOX').add(mail({ subject: 'A' }));
  const other = server.folder('INBOX').add(mail({ subject: 'B' }));
  await sync();
  server.folder('INBOX').uidValidity = 2;
  // The numbers are swapped, so the UID that the database has for A now belongs to B. Only the
  // changed `uidValidity` tells, and it has to lead to a new sync before anything is deleted.
  [wanted.uid, other.uid] = [2, 1];
  server.folder('INBOX').mails.reverse();
  await act('delete', ['A']);
  expect(held()).toEqual({ INBOX: ['B'], Trash: ['A'] });
});

test('knows what no attempt can do', async () => {
  // With nothing but an inbox there is neither an archive nor a trash to move to. The other cases
  // name an unknown destination, an unknown source and no message.
  await reopen({ folders: { INBOX: [] } });
  server.folder('INBOX').add(mail({ subject: 'A' }));
  await sync();
  await expect(act('archive', ['A'])).rejects.toThrow(HopelessAction);
  await expect(act('delete', ['A'])).rejects.toThrow(HopelessAction);
  await expect(act('move', ['A'], { destinationFolderId: 'none' })).rejects.toThrow(HopelessAction);
  await expect(act('move', ['A'], { folderId: 'none' })).rejects.toThrow(HopelessAction);
  await expect(act('read', [])).rejects.toThrow(HopelessAction);
  expect(held()).toEqual({ INBOX: ['A'] });
});

test('keeps the user’s mark while the server doesn’t know of it', async () => {
  server.folder('INBOX').add(mail({ subject: 'A' }));
  await sync();
  base.store.run('UPDATE mail_messages SET is_read = 1');
  // Not awaited yet, so that the sync below overlaps with it and may still read the old flags from
  // the server.
  const action = act('read', ['A']);
  server.folder('INBOX').add(mail({ subject: 'B' }));
  await Promise.all([action, sync()]);
  const isRead = () => base.store.get("SELECT is_read FROM mail_messages WHERE subject = 'A'");
  expect(isRead()).toEqual({ is_read: 1 });
  // No action is under way any more, so now the server's flags count and undo the local mark.
  server.folder('INBOX').mark(server.folder('INBOX').mails[0]!, []);
  await sync();
  expect(isRead()).toEqual({ is_read: 0 });
});

test('watches an account until it is told to stop', async () => {
  imap.start();
  imap.watch('mail-1');
  const subjects = () => base.store.all<{ subject: string }>('SELECT subject FROM mail_messages').length;
  await vi.waitFor(() => expect(server.commands).toContain('IDLE'));
  server.folder('INBOX').add(mail());
  // Three seconds are less than the poll interval of 5000 ms, so the mail has to come in through
  // IDLE and not with the next poll.
  await vi.waitFor(() => expect(subjects()).toBe(1), 3000);
  await vi.waitFor(() => expect(server.commands.filter(command => command === 'IDLE')).toHaveLength(2));
  await imap.unwatch('mail-1');
  // Once the connections are gone, no late command can still change the count taken next.
  await vi.waitFor(() => expect(server.connections()).toBe(0));
  const { length } = server.commands;
  server.folder('INBOX').add(mail());
  await new Promise(resolve => setTimeout(resolve, 100));
  expect(server.commands).toHaveLength(length);
});

test('a run that is broken off is no failure of the account', async () => {
  server.fail(/^UID FETCH/, 'silence');
  server.folder('INBOX').add(mail());
  // The failure is caught at once and kept as a value, because it comes before anything awaits the
  // run.
  const run = sync().catch(error => error);
  // The run has to hang in the download before it is broken off.
  await vi.waitFor(() => expect(server.commands.at(-1)).toMatch(/^UID FETCH/));
  await imap.unwatch('mail-1');
  expect(await run).toBeInstanceOf(Error);
  expect(base.store.get('SELECT sync_status, last_error, last_sync_at FROM mail_accounts')).toEqual({
    sync_status: 'idle',
    last_error: null,
    last_sync_at: null,
  });
  // The account is closed only for as long as `unwatch` takes; a later run gets a connection
  // again.
  await sync();
});

test('asks a server that has refused the password only when the user does', async () => {
  await close();
  await open({}, 20);
  base.secrets.save('mail-1', 'wrong');
  const logins = () => server.commands.filter(command => command.startsWith('LOGIN')).length;
  imap.watch('mail-1');
  await vi.waitFor(() => expect(logins()).toBe(1));
  // With a poll every 20 ms, this would leave time for about ten more logins.
  await new Promise(resolve => setTimeout(resolve, 200));
  expect(logins()).toBe(1);
  await expect(sync()).rejects.toThrow();
  expect(logins()).toBe(2);
  base.secrets.save('mail-1', 'secret');
  await sync();
  await vi.waitFor(() => expect(server.commands).toContain('IDLE'));
});

test('tries again after any other failure', async () => {
  await close();
  await open({}, 20);
  // Each attempt loses its connection until `recover` is called, so the watcher reaches IDLE only
  // by having kept on trying.
  server.fail(/^(SELECT|IDLE)/, 'lost before', { always: true });
  imap.watch('mail-1');
  await vi.waitFor(() => expect(base.events('mail_account_updated').length).toBeGreaterThan(4));
  server.recover();
  await vi.waitFor(() => expect(server.commands.at(-1)).toBe('IDLE'));
});
