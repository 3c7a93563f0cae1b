/*
 * Runs mail actions end to end against a test IMAP server and a local store, and compares what the
 * server holds with what the user is shown. The usual path is to put mails on the server, sync so
 * that the store knows them, act through performAction, and then look at both sides. Server, store
 * and service live in shared variables that are set anew before each test. A sync has to come
 * before the first action, because messages and folders are looked up by their rows in the store.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ImapServer, mail, startImapServer } from '../../../../testing/imap/index.ts';
import { addMailAccount, openMailBase, startActions } from '../../../../testing/mail.ts';
import { PATIENCE } from '../../../../testing/patience.ts';
import type { MailActionInput, MailActionType, MailOperation } from '../../../shared/records/mail.ts';
import { listThreads } from '../messages/index.ts';
import type { MailService } from '../types.ts';
import { performAction } from './index.ts';

let server: ImapServer;
let base: ReturnType<typeof openMailBase>;
let service: MailService;

/**
 * The server starts first, because the account needs the port it listens on.
 */
async function open(options: Parameters<typeof startImapServer>[0] = {}): Promise<void> {
  server = await startImapServer(options);
  base = openMailBase();
  addMailAccount(base, { imap_port: server.port });
  service = startActions(base);
}

// Wrapped in a function because vitest hands its test context to the hook, and open would take
// that for server options.
beforeEach(() => open());
afterEach(close);

async function stop(): Promise<void> {
  await service.imap.stop();
  await service.operations.ended();
}

/**
 * The service ends first, while the store and the server it works with are still there.
 */
async function close(): Promise<void> {
  await stop();
  await base.close();
  await server[Symbol.asyncDispose]();
}

/**
 * Closes what beforeEach has opened, as afterEach only reaches the latest server, store and
 * service. Ids and rows read before are of no use afterwards.
 */
async function reopen(options: Parameters<typeof startImapServer>[0]): Promise<void> {
  await close();
  await open(options);
}

/** Until all that it has led to is done, too. */
async function sync(): Promise<void> {
  // When this rejects, nothing waits for the operations; tests that expect a failing login catch
  // the error themselves.
  await service.imap.syncAccount('mail-1');
  await service.operations.ended();
}

/**
 * Throws when there is no such row, so a test stops at a mail or folder that has not been synced.
 * Table and column go into the SQL as they are; only the value is bound.
 */
const idOf = (table: 'mail_messages' | 'mail_folders', column: string, value: string): string =>
  base.store.get<{ id: string }>(`SELECT id FROM ${table} WHERE ${column} = ?`, value)!.id;
const folder = (path: string) => idOf('mail_folders', 'path', path);

function act(
  type: MailActionType,
  subjects: string[],
  input: Partial<MailActionInput> = {},
): Promise<MailOperation> {
  // The lookup and performAction up to its first await run synchronously, so an action is already
  // stored and shown when act returns its promise. Several tests depend on this. The input is
  // spread last and can replace the account or the messages.
  const messageIds = subjects.map(subject => idOf('mail_messages', 'subject', subject));
  return performAction(service, type, { accountId: 'mail-1', messageIds, ...input });
}

/** The subjects in each folder of the server that holds any. */
function held(): Record<string, string[]> {
  // Only these names are looked at, so a test with another folder has to add it here. Empty
  // folders are left out, which is why an emptied Trash disappears from the expected result.
  const paths = ['INBOX', 'Archive', 'All', 'Sent', 'Trash', 'Suppliers', 'Partners'].filter(
    path => server.folder(path)?.mails.length,
  );
  const subject = (raw: Buffer) => /^Subject: (.*)$/m.exec(raw.toString())![1]!.trim();
  return Object.fromEntries(
    paths.map(path => [path, server.folder(path).mails.map(({ raw }) => subject(raw))]),
  );
}

/** Where the user sees the mails. */
const shown = () =>
  base.store
    .all<{ subject: string; path: string }>(
      `SELECT DISTINCT m.subject, f.path FROM mail_places p JOIN mail_messages m ON m.id = p.message_id
       JOIN mail_folders f ON f.id = p.folder_id ORDER BY m.subject, f.path`,
    )
    .map(({ subject, path }) => `${subject} ${path}`);
/**
 * One string for each mail in the folder's order, empty for a mail without flags.
 */
const flags = (path: string) => server.folder(path).mails.map(mail => [...mail.flags].join(' '));
const addThree = (path: string) => {
  for (const subject of ['A', 'B', 'C']) server.folder(path).add(mail({ subject }));
};

test('marks, moves, archives and deletes', async () => {
  for (const subject of ['A', 'B', 'C', 'D']) server.folder('INBOX').add(mail({ subject }));
  await sync();
  await act('read', ['A', 'B']);
  await act('star', ['A']);
  await act('read', ['B'], { value: false });
  // B was marked as read and then as unread, so it ends without a flag, like C and D.
  expect(flags('INBOX')).toEqual(['\\Seen \\Flagged', '', '', '']);
  await act('archive', ['B']);
  await act('move', ['C'], { destinationFolderId: folder('Sent'), folderId: folder('INBOX') });
  expect(await act('delete', ['D'])).toMatchObject({ status: 'done', attempts: 1, last_error: null });
  expect(held()).toEqual({ INBOX: ['A'], Archive: ['B'], Sent: ['C'], Trash: ['D'] });
  expect(shown()).toEqual(['A INBOX', 'B Archive', 'C Sent', 'D Trash']);
  // C is in Sent already, so this has to leave it there. Deleting D, which is in Trash, removes it
  // for good, and three messages remain in the store.
  await act('move', ['C'], { destinationFolderId: folder('Sent') });
  await act('delete', ['D']);
  expect(held()).toEqual({ INBOX: ['A'], Archive: ['B'], Sent: ['C'] });
  expect(base.store.all('SELECT subject FROM mail_messages')).toHaveLength(3);
});

test('acts on every copy where the user sees one', async () => {
  await reopen({ folders: { INBOX: [], All: ['\\All'], Archive: ['\\Archive'], Trash: ['\\Trash'] } });
  const raw = mail({ subject: 'A' });
  // The same mail lies twice in INBOX and once in All. Marking has to reach All too, while
  // deleting moves the two INBOX copies and leaves the one in All.
  for (const path of ['INBOX', 'INBOX', 'All']) server.folder(path).add(raw);
  server.folder('INBOX').add(mail({ subject: 'B' }));
  await sync();
  await act('read', ['A']);
  for (const path of ['INBOX', 'All']) expect(flags(path)[0]).toBe('\\Seen');
  await act('delete', ['A']);
  await act('archive', ['B']);
  // B was only in INBOX. On a server with a folder marked \All, archiving is expected to put it
  // there and not into Archive.
  expect(held()).toEqual({ All: ['A', 'B'], Trash: ['A', 'A'] });
});

test('what was done while the server was away is as last wished, also after a restart', async () => {
  addThree('INBOX');
  server.folder('INBOX').add(mail({ subject: 'D' }));
  server.folder('Trash').add(mail({ subject: 'Old' }));
  await sync();
  server.fail(/^LOGIN/, 'lost before', { always: true });
  const waits = { status: 'queued', last_error: expect.stringContaining('as soon as') };
  expect(await act('delete', ['A'])).toMatchObject(waits);
  // The server still has A in INBOX, but the user already sees it in Trash, so Trash is the folder
  // the action names.
  await act('archive', ['A'], { folderId: folder('Trash') });
  await act('delete', ['B']);
  await act('delete', ['Old'], { folderId: folder('Trash') });
  for (const value of [true, false, true]) await act('star', ['C'], { value });
  for (const value of [true, false]) await act('read', ['C'], { value });
  // Old is still shown in Trash: deleting for good has no destination, so no copy is shown
  // elsewhere while the action waits.
  expect(shown()).toEqual(['A Archive', 'B Trash', 'C INBOX', 'D INBOX', 'Old Trash']);
  const { items } = await listThreads(service, { query: 'in:archive' });
  // Two actions wait for A. unfinishedActions fills its map in the order of storing, so the later
  // archive replaces the delete.
  expect(items).toMatchObject([{ subject: 'A', unfinished: { type: 'archive', status: 'queued' } }]);
  await act('read', ['D']);
  const [seen] = (await listThreads(service, { query: 'subject:d is:read' })).items;
  // A waiting action that marks as read is left out of the unfinished ones, though the mark itself
  // shows at once.
  expect(seen).toMatchObject({ subject: 'D', unfinished: undefined });
  await act('star', ['Old']);

  await stop();
  // Puts the deletes into the state that an end of the backend in the middle of them would leave
  // behind.
  base.store.run("UPDATE mail_operations SET status = 'applying' WHERE type = 'delete'");
  service = startActions(base);
  await sync().catch(() => {});
  expect(shown()).toContain('A Archive');
  server.recover();
  // From here on only the commands after the server's return are counted.
  server.commands.length = 0;
  await sync();
  await sync();
  expect(held()).toEqual({ INBOX: ['C', 'D'], Archive: ['A'], Trash: ['B'] });
  expect(flags('INBOX')).toEqual(['\\Flagged', '\\Seen']);
  // Eleven actions were stored, but only six such commands may go out, so outdated wishes must not
  // each reach the server, and the second sync must not repeat anything.
  expect(server.commands.filter(command => /^UID (STORE|MOVE)/.test(command))).toHaveLength(6);
  expect(base.store.all("SELECT id FROM mail_operations WHERE status IN ('queued', 'applying')")).toEqual([]);
  expect(base.store.all("SELECT subject FROM mail_messages WHERE subject = 'Old'")).toEqual([]);
});

test('takes one after another what is done in a hurry', async () => {
  addThree('INBOX');
  await sync();
  const [archive, inbox] = [folder('Archive'), folder('INBOX')];
  // All six are stored in this order before any of them is awaited. A goes to Archive and on to
  // Trash, C to Archive and back to INBOX, and each second step names or leaves a place that the
  // server may not know of yet.
  await Promise.all([
    act('archive', ['A']),
    act('delete', ['A'], { folderId: archive }),
    act('move', ['B'], { destinationFolderId: archive }),
    act('star', ['B']),
    act('archive', ['C']),
    act('move', ['C'], { destinationFolderId: inbox }),
  ]);
  // As soon as the server has done the one, and before anybody has looked where the mail is now.
  server.before(/^UID MOVE/, () => {
    // The timeout lets the server go on with the move first. Nobody awaits this delete, which is
    // why the last check of the test polls.
    setTimeout(() => void act('delete', ['B'], { folderId: inbox }));
  });
  await act('move', ['B'], { destinationFolderId: inbox });
  await sync();
  expect(held()).toEqual({ INBOX: ['C'], Trash: ['A', 'B'] });
  expect(flags('Trash')).toEqual(['', '\\Flagged']);
  await vi.waitFor(() => expect(shown()).toEqual(['A Trash', 'B Trash', 'C INBOX']), PATIENCE);
});

test.each(['lost before', 'lost after'] as const)(
  'deletes nothing for good when an answer gets lost (%s)',
  async mishap => {
    server.folder('INBOX').add(mail({ subject: 'A' }));
    await sync();
    server.fail(/^UID MOVE/, mishap);
    // The delete must stay queued, as nobody knows whether the move took place. Deleting a mail
    // that is in Trash removes it for good, so a blind repetition could lose A.
    expect(await act('delete', ['A'])).toMatchObject({ status: 'queued' });
    await sync();
    await sync();
    expect(held()).toEqual({ Trash: ['A'] });
    expect(shown()).toEqual(['A Trash']);
  },
);

test('what the server refuses is tried a few times, says so, and returns', async () => {
  // The lists name what the server can't do, so that each way of moving a mail is refused once.
  // Without MOVE it takes a copy, hence COPY in the pattern below.
  for (const without of [[], ['MOVE'], ['MOVE', 'UIDPLUS']]) {
    await reopen({ without });
    server.folder('INBOX').add(mail({ subject: 'A' }));
    await sync();
    server.fail(/^UID (MOVE|COPY)/, 'refused', { always: true });
    const { id } = await act('archive', ['A']);
    // After the first refusal the user still sees the wish. Only when the action has finally
    // failed is A shown in INBOX again.
    expect([held(), shown()]).toEqual([{ INBOX: ['A'] }, ['A Archive']]);
    await sync();
    await sync();
    expect(base.store.get('SELECT status, last_error FROM mail_operations WHERE id = ?', id)).toEqual({
      status: 'failed',
      last_error: 'The server refuses to do this',
    });
    expect(shown()).toEqual(['A INBOX']);
    server.recover();
    await act('archive', ['A']);
    expect(held()).toEqual({ Archive: ['A'] });
  }
});

test('asks no server that has refused the password again', async () => {
  server.folder('INBOX').add(mail({ subject: 'A' }));
  await sync();
  base.secrets.save('mail-1', 'wrong');
  await sync().catch(() => {});
  server.commands.length = 0;
  // No attempt is counted, because performAction puts the action off as soon as the account is in
  // the error state. The star waits for the sync with the right password.
  expect(await act('star', ['A'])).toMatchObject({ status: 'queued', attempts: 0 });
  expect(server.commands).toEqual([]);
  base.secrets.save('mail-1', 'secret');
  await sync();
  expect(flags('INBOX')).toEqual(['\\Flagged']);
});

test('knows at once what can’t be done', async () => {
  await reopen({ folders: { INBOX: [] } });
  server.folder('INBOX').add(mail({ subject: 'A' }));
  await sync();
  const refused = async (type: MailActionType, input = {}) => {
    const { status, last_error: reason } = await act(type, ['A'], input);
    return `${status}: ${reason}`;
  };
  expect(await refused('archive')).toBe('failed: The folder it should go to does not exist');
  expect(await refused('delete')).toBe('failed: The server has no trash, so nothing can be deleted safely');
  expect(await refused('move', { destinationFolderId: 'none' })).toMatch(/^failed: .* does not exist/);
  // No destination is given either, so this also expects the missing source to be reported first.
  expect(await refused('move', { folderId: 'none' })).toMatch(/^failed: .* no longer in that folder/);
  expect([held(), shown()]).toEqual([{ INBOX: ['A'] }, ['A INBOX']]);
});

test('spares other messages that are marked as deleted', async () => {
  await reopen({ without: ['MOVE', 'UIDPLUS'] });
  server.folder('INBOX').add(mail({ subject: 'A' }));
  // A plain EXPUNGE removes all messages marked as deleted. Without UIDPLUS it can't be limited to
  // A, so B would go too; B must also keep its mark.
  server.folder('INBOX').add(mail({ subject: 'B' }), ['\\Deleted']);
  await sync();
  await act('delete', ['A']);
  expect(held()).toEqual({ INBOX: ['B'], Trash: ['A'] });
  expect(flags('INBOX')).toEqual(['\\Deleted']);
});

test('touches no other message after the folder was numbered anew', async () => {
  const wanted = server.folder('INBOX').add(mail({ subject: 'A' }));
  const other = server.folder('INBOX').add(mail({ subject: 'B' }));
  await sync();
  server.folder('INBOX').uidValidity = 2;
  // Now B has uid 1 and A has uid 2, and reversing the list keeps it in the order of uids. A new
  // UIDVALIDITY makes the stored numbers worthless, so A has to be found in another way.
  [wanted.uid, other.uid] = [2, 1];
  server.folder('INBOX').mails.reverse();
  await act('delete', ['A']);
  expect(held()).toEqual({ INBOX: ['B'], Trash: ['A'] });
});

test('keeps the user’s mark while the server doesn’t know of it', async () => {
  server.folder('INBOX').add(mail({ subject: 'A' }));
  await sync();
  // Not awaited, so that the sync below runs while the mark is on its way and may still read A as
  // unread from the server.
  const action = act('read', ['A']);
  server.folder('INBOX').add(mail({ subject: 'B' }));
  await Promise.all([action, sync()]);
  const isRead = () => base.store.get("SELECT is_read FROM mail_messages WHERE subject = 'A'");
  expect(isRead()).toEqual({ is_read: 1 });
  // Clears the flags on the server, as another mail program would. With no action waiting, the
  // server's state counts again.
  server.folder('INBOX').mark(server.folder('INBOX').mails[0]!, []);
  await sync();
  expect(isRead()).toEqual({ is_read: 0 });
});

test('finds mails again in a folder that another program has renamed', async () => {
  server.addFolder('Suppliers');
  addThree('Suppliers');
  await sync();
  const [inbox, suppliers] = [folder('INBOX'), folder('Suppliers')];
  server.rename('Suppliers', 'Partners');
  // The id belongs to the row of the old path. The action still has to find A under the new name,
  // and afterwards that row is gone.
  expect(await act('delete', ['A'], { folderId: suppliers })).toMatchObject({ status: 'done' });
  expect(held()).toEqual({ Partners: ['B', 'C'], Trash: ['A'] });
  expect(shown()).toEqual(['A Trash', 'B Partners', 'C Partners']);
  expect(base.store.get('SELECT 1 FROM mail_folders WHERE id = ?', suppliers)).toBeUndefined();
  await act('read', ['B']);
  await act('move', ['C'], { destinationFolderId: inbox });
  expect([held(), flags('Partners')]).toEqual([{ INBOX: ['C'], Partners: ['B'], Trash: ['A'] }, ['\\Seen']]);

  server.rename('Partners', 'Suppliers');
  // The store still has a row for Partners, or the lookup would throw, so it takes the server to
  // find out that the folder is missing. C is then shown in INBOX again.
  expect(await act('move', ['C'], { destinationFolderId: folder('Partners') })).toMatchObject({
    status: 'failed',
    last_error: 'The folder it should go to does not exist',
  });
  expect(shown()).toEqual(['A Trash', 'B Suppliers', 'C INBOX']);
});
