/*
 * Runs the IMAP service against a test server and a database of its own, both new for each test. A
 * test changes the mailboxes on the server, lets the account be synchronised, and then compares
 * the rows, the events, the attachment files or the commands that the server has received. The
 * list of commands is emptied in between where a test counts what a single run costs. Most checks
 * go through one helper that writes each copy as subject, folder and UID, such as "A INBOX 1".
 */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ImapServer, mail, startImapServer } from '../../../../testing/imap/index.ts';
import { addMailAccount, openMailBase } from '../../../../testing/mail.ts';
import { PATIENCE } from '../../../../testing/patience.ts';
import { followTrail } from '../../../shared/triggerTrail.ts';
import { addItem } from '../outbox/items.ts';
import type { ImapService } from '../types.ts';
import { createImapService } from './index.ts';

let server: ImapServer;
let base: ReturnType<typeof openMailBase>;
let imap: ImapService;
let accountId: string;

// The service isn't started here: a test calls the methods it needs, and the one about regrouping
// calls start itself.
beforeEach(async () => {
  server = await startImapServer();
  base = openMailBase();
  imap = createImapService(base);
  accountId = addMailAccount(base, { imap_port: server.port, agent_read: 1 });
});
// The service goes first, as its runs still use the database and the server while they end.
afterEach(async () => {
  await imap.stop();
  await base.close();
  await server[Symbol.asyncDispose]();
});

const sync = () => imap.syncAccount(accountId);
const inbox = () => server.folder('INBOX');
/** Subject, folder and UID of every copy. */
const copies = () =>
  base.store
    .all<any>(
      `SELECT m.subject, f.path, mf.uid FROM mail_messages m LEFT JOIN mail_message_folders mf ON mf.message_id = m.id
       LEFT JOIN mail_folders f ON f.id = mf.folder_id ORDER BY f.path, mf.uid`,
    )
    .map(({ subject, path, uid }) => `${subject} ${path} ${uid}`);
/**
 * The whole body is the PDF, so its text, and with it the content key, differs by subject.
 */
const attachment = (subject: string) =>
  mail({
    subject,
    headers: ['Content-Type: application/pdf; name=a.pdf'],
    text: `pdf of ${subject}`,
  });
/**
 * Throws if the account has no directory, so an empty list means that it exists and its files were
 * deleted.
 */
const files = () => readdirSync(join(base.store.attachmentsDir, accountId));

test('fetches an account, follows its changes, and costs little when nothing has changed', async () => {
  server.addFolder('Shared', ['\\Noselect']);
  const [first, second] = [
    inbox().add(mail({ subject: 'A' })),
    inbox().add(mail({ subject: 'B' }), ['\\Seen']),
  ];
  expect((await sync()).folders).toHaveLength(5);
  expect(copies()).toEqual(['A INBOX 1', 'B INBOX 2']);
  expect(base.store.get('SELECT last_uid, uid_validity FROM mail_folders WHERE path = ?', 'INBOX')).toEqual({
    last_uid: 2,
    uid_validity: '1',
  });
  // What lay there before the first run is no news.
  expect(base.events('mail_message_received')).toEqual([]);

  // From here on only the commands of the second run are counted: an unchanged account must need
  // neither a fetch nor a search.
  server.commands.length = 0;
  await sync();
  expect(server.commands.filter(command => /FETCH|SEARCH/.test(command))).toEqual([]);

  // One run has to notice three kinds of change: new flags, a missing message and a new one, which
  // gets UID 3 because the 2 of the removed one isn't used again.
  inbox().mark(first, ['\\Seen', '\\Flagged']);
  inbox().remove(second);
  inbox().add(attachment('C'));
  await sync();
  expect(copies()).toEqual(['A INBOX 1', 'C INBOX 3']);
  const marks = base.store.all('SELECT is_read, is_starred FROM mail_messages ORDER BY subject');
  expect(marks).toEqual([
    { is_read: 1, is_starred: 1 },
    { is_read: 0, is_starred: 0 },
  ]);
  // Only C is announced: changed flags on A and the loss of B are no arrivals.
  expect(base.events('mail_message_received')).toEqual([
    expect.objectContaining({
      accountId,
      subject: 'C',
      from: [{ name: 'Bob', address: 'bob@example.org' }],
      date: '2026-03-02T10:00:00.000Z',
      hasAttachments: true,
    }),
  ]);
  // Its number of the last change is what it was.
  inbox().remove(inbox().mails[0]!);
  await sync();
  expect(copies()).toEqual(['C INBOX 3']);
  expect(base.events('mail_account_updated').at(-1)).toMatchObject({ syncStatus: 'idle' });
});

test('tells what wakes nobody: automatic replies, and for the trigger that had it written, an agent’s own mail', async () => {
  // The first run announces nothing, so it has to be over before the mails arrive.
  await sync();
  const own = '<own@example.com>';
  const sent = {
    draft_id: null!,
    draft_key: 'd',
    subject: 'Report',
    raw_mime: Buffer.from(''),
    envelope_json: '{}',
  };
  // The outbox item is written within the trail of trigger h1. The mail that comes in has the same
  // Message-ID, and this is how its event gets the trigger.
  followTrail({ triggers: ['h1'], isJob: false }, () => addItem(base.store, accountId, own, sent));
  inbox().add(mail({ subject: 'Report', id: own }));
  inbox().add(mail({ subject: 'Away', headers: ['Auto-Submitted: Auto-Replied; owner=x'] }));
  inbox().add(mail({ subject: 'Order', headers: ['Auto-Submitted: auto-generated'] }));
  await sync();
  const news = base.events('mail_message_received');
  expect(news.map(({ subject, triggers, isAutoReply }) => [subject, triggers, isAutoReply])).toEqual([
    ['Report', ['h1'], undefined],
    ['Away', undefined, true],
    ['Order', undefined, undefined],
  ]);
});

test('a picture within the text is no attached file', async () => {
  // Both mails carry the same picture; only the first shows it in its HTML by its Content-ID.
  // There one of one file is inline, which leaves none, while in the second none of one is.
  const logo = (html: string) => {
    const parts = [`text/html\r\n\r\n${html}`, 'image/png\r\nContent-ID: <logo@x>\r\n\r\npicture'];
    const text = parts.map(part => `--x\r\nContent-Type: ${part}\r\n`).join('');
    return mail({
      subject: html,
      headers: ['Content-Type: multipart/related; boundary=x'],
      text: `${text}--x--`,
    });
  };
  inbox().add(logo('<img src="cid:logo@x">'));
  inbox().add(logo('Nothing'));
  await sync();
  expect(base.store.all('SELECT subject FROM mail_messages WHERE has_attachments = 1')).toEqual([
    { subject: 'Nothing' },
  ]);
});

test('stores the same content once, wherever and however often it lies', async () => {
  const raw = attachment('A');
  inbox().add(raw);
  server.folder('Archive').add(raw);
  await sync();
  expect(copies()).toEqual(['A Archive 1', 'A INBOX 1']);

  // The inbox now holds the same content under UIDs 1 and 2, while the database keeps one row for
  // this message and folder.
  inbox().add(raw);
  await sync();
  server.commands.length = 0;
  inbox().add(mail({ subject: 'B' }));
  await sync();
  // The one body is that of B. A second would mean that the twin without a row of its own is
  // fetched anew in every run.
  expect(server.commands.filter(command => command.includes('BODY'))).toHaveLength(1);
  // Removes UID 2. The message must not leave the inbox with it, but fall back to UID 1.
  inbox().remove(inbox().mails[1]!);
  await sync();
  expect(copies()).toEqual(['A Archive 1', 'A INBOX 1', 'B INBOX 3']);

  inbox().remove(inbox().mails[0]!);
  await sync();
  // The Archive still holds the message, so its file has to stay until that copy is gone too.
  expect(files()).toHaveLength(1);
  server.folder('Archive').remove(server.folder('Archive').mails[0]!);
  await sync();
  expect(copies()).toEqual(['B INBOX 3']);
  expect(files()).toEqual([]);
});

// The key is a hash of the source, so an equal Message-ID doesn't merge messages of different
// content.
test('keeps two messages that claim the same id, and what is known of a moved one', async () => {
  const [first] = [
    inbox().add(mail({ id: '<x@y>', subject: 'A' })),
    inbox().add(mail({ id: '<x@y>', subject: 'B' })),
  ];
  await sync();
  // This column is known to the database alone. If the move were handled as a deletion and a new
  // message, it would be lost.
  base.store.run("UPDATE mail_messages SET remote_content_allowed = 1 WHERE subject = 'A'");
  inbox().remove(first);
  server.folder('Trash').add(first.raw);
  await sync();
  expect(copies()).toEqual(['B INBOX 2', 'A Trash 1']);
  expect(
    base.store.get("SELECT remote_content_allowed AS ok FROM mail_messages WHERE subject = 'A'"),
  ).toEqual({
    ok: 1,
  });
});

test('starts a folder anew when its UIDs have changed', async () => {
  inbox().add(mail({ subject: 'A' }));
  const other = inbox().add(mail({ subject: 'B' }));
  await sync();
  const ids = () => base.store.all('SELECT id FROM mail_messages ORDER BY subject');
  const before = ids();
  // With another validity the old UIDs mean nothing. The two messages have also changed places, so
  // that matching by UID would mix them up; the content has to tell which is which.
  inbox().uidValidity = 2;
  inbox().mails = [
    { ...other, uid: 1 },
    { ...inbox().mails[0]!, uid: 2 },
  ];
  await sync();
  expect(copies()).toEqual(['B INBOX 1', 'A INBOX 2']);
  // The same ids show that the rows were kept and not written anew.
  expect(ids()).toEqual(before);
  expect(base.events('mail_message_received')).toEqual([]);
});

test('stores what can’t be fetched or read from its envelope', async () => {
  const huge = inbox().add(mail({ id: '<Huge@x>', subject: 'Huge' }));
  // Only the stated size is raised; the mail itself stays small.
  huge.size = 60 * 1024 * 1024;
  inbox().add(mail({ subject: 'Odd', headers: [`X-Long: ${'x'.repeat(1_100_000)}`] }));
  inbox().add(mail({ subject: 'Plain' }));
  await sync();
  expect(copies()).toEqual(['Huge INBOX 1', 'Odd INBOX 2', 'Plain INBOX 3']);
  const row = base.store.get<any>("SELECT * FROM mail_messages WHERE subject = 'Huge'");
  const folder = base.store.get<any>("SELECT id FROM mail_folders WHERE path = 'INBOX'");
  // Without a source there is no hash: the key consists of the Message-ID in lower case, the
  // folder and the UID.
  expect(row).toMatchObject({ text_body: '', body_truncated: 1, message_key: `<huge@x>:uid:${folder.id}:1` });
  expect(server.commands.filter(command => /FETCH 1 .*BODY/.test(command))).toEqual([]);
  server.commands.length = 0;
  inbox().add(mail());
  await sync();
  // The messages kept without a body aren't asked for again: the range is UID 4 alone.
  expect(server.commands.filter(command => /FETCH 4 /.test(command))).toHaveLength(1);
});

test.each([
  [/^SELECT Sent/, 'lost before'],
  [/^UID FETCH 1:\*/, 'refused'],
  [/^UID FETCH .*BODY/, 'lost before'],
  [/^LIST "" "\*"/, 'refused'],
] as const)('loses nothing when %s fails (%s)', async (pattern, mishap) => {
  const known = inbox().add(mail({ subject: 'A' }));
  await sync();
  inbox().add(mail({ subject: 'B' }));
  // The mishap strikes once, so the later run gets through. The patterns hit different moments:
  // opening a folder, listing its messages, fetching a body and listing the folders.
  server.fail(pattern, mishap);
  await expect(sync()).rejects.toThrow();
  // Not compared as a whole, because B may or may not be stored by then, depending on where the
  // run broke off. A must not be taken for deleted.
  expect(copies()).toContain('A INBOX 1');
  expect(base.events('mail_account_updated').at(-1)).toEqual({ accountId, syncStatus: 'error' });
  inbox().remove(known);
  await sync();
  // The run after the failure brings both changes, the lost A and the new B, and clears the error.
  expect(copies()).toEqual(['B INBOX 2']);
  expect(base.store.get('SELECT sync_status, last_error FROM mail_accounts')).toEqual({
    sync_status: 'idle',
    last_error: null,
  });
});

test('a folder that the server opens for others only keeps nobody from the rest', async () => {
  inbox().add(mail({ subject: 'A' }));
  // Refusal of this folder is passed over in each run, unlike a connection lost at the same
  // command, which makes the run fail. The inbox is no such exception: if it is refused, the run
  // fails too.
  server.fail(/^SELECT Sent/, 'refused', { always: true });
  await sync();
  expect(copies()).toEqual(['A INBOX 1']);
  server.fail(/^SELECT INBOX/, 'refused');
  await expect(sync()).rejects.toThrow();
});

test('reads again, once, what an older version has misread', async () => {
  inbox().add(mail({ subject: 'A', text: '报价' }));
  inbox().add(mail({ subject: 'B', date: 'never' }));
  inbox().add(attachment('C'));
  await sync();
  const texts = () =>
    base.store.all('SELECT subject, text_body, message_date FROM mail_messages ORDER BY subject');
  const right = texts();
  // A gets characters that stand for undecodable ones, and B the date of its row, which are the
  // two signs the query looks for. C has neither and must not be fetched.
  base.store.run("UPDATE mail_messages SET text_body = '\ufffd\ufffd' WHERE subject = 'A'");
  base.store.run("UPDATE mail_messages SET message_date = created_at WHERE subject = 'B'");
  base.store.run('UPDATE mail_accounts SET needs_rereading = 1');
  // The first run reads two messages again, the second none, as the flag has been cleared.
  for (const fetched of [2, 0]) {
    server.commands.length = 0;
    await sync();
    const [command = ''] = server.commands.filter(command => /FETCH .*BODY/.test(command));
    // In "UID FETCH 1:2" the third word is the range, and its two ends count as 2. Without such a
    // command there is no third word, which gives 0.
    expect(command.split(' ')[2]?.split(/[,:]/).length ?? 0).toBe(fetched);
  }
  expect(texts()).toEqual(right);
});

test('groups what an older version has put together anew at the next start, without the server', async () => {
  for (const from of ['Bob <bob@b.example>', 'Cy <cy@c.example>'])
    inbox().add(mail({ subject: 'Invoice', from }));
  await sync();
  const threads = () => base.store.all('SELECT DISTINCT thread_id FROM mail_messages').length;
  expect(threads()).toBe(2);
  // Puts both messages into one thread, so that the two threads can only come back by regrouping.
  base.store.run('UPDATE mail_messages SET thread_id = (SELECT min(id) FROM mail_threads)');
  // A disabled account isn't watched, so start opens no connection for it but still regroups its
  // threads.
  base.store.run('UPDATE mail_accounts SET enabled = 0');
  imap.start();
  // The start doesn't wait for the regrouping, so the test has to.
  await vi.waitFor(() => expect(threads()).toBe(2), PATIENCE);
});

test('says in its own words that a login was refused', async () => {
  base.secrets.save(accountId, 'wrong');
  await expect(sync()).rejects.toThrow();
  expect(base.store.get<any>('SELECT last_error FROM mail_accounts').last_error).toContain(
    'refused the login',
  );
  // The connection is closed a little later than the run fails; none may be left open after a
  // refused login.
  await vi.waitFor(() => expect(server.connections()).toBe(0), PATIENCE);
  expect(existsSync(join(base.store.attachmentsDir, accountId))).toBe(false);
});

test('finds out that a sent message has reached the Sent folder', async () => {
  await sync();
  base.store.run(
    `INSERT INTO mail_outbox (id, account_id, rfc_message_id, raw_mime, envelope_json, status, created_at, updated_at)
     VALUES ('out-1', ?, '<sent@x>', x'00', '{}', 'sent', 't', 't')`,
    accountId,
  );
  // The id is folded onto the line below the header name. The second call has to find it in the
  // folder and add nothing, or the message would lie there twice.
  await imap.appendToSent(accountId, Buffer.from(mail({ id: '\r\n <sent@x>' })));
  await imap.appendToSent(accountId, Buffer.from(mail({ id: '\r\n <sent@x>' })));
  expect(server.folder('Sent').mails).toHaveLength(1);
  expect(await imap.findInSent(accountId, '<sent@x>')).toEqual([1]);
  expect(await imap.findInSent(accountId, '<other@x>')).toEqual([]);
  // Appending starts a run without waiting for it, and that run brings the copy into the database.
  await vi.waitUntil(() => copies().some(copy => copy.endsWith('Sent 1')));
  await sync();
  // One event in all: the further run finds the copy known and doesn't report it again.
  expect(base.events('mail_outbox_updated')).toEqual([
    { accountId, outboxId: 'out-1', status: 'sent', sentAppendStatus: 'stored' },
  ]);
});
