/*
 * Drives the mail tools of agents from call to answer, against an IMAP and an SMTP server on the
 * local machine. Two accounts log in to the same mailbox and differ in whether agents may read
 * them, so whatever the closed one hides is known to exist. The tests share this state and depend
 * on their order: the first enables the open account, and the later ones that call tools need it
 * enabled.
 */
import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { agentTools } from '../../../testing/agentTools.ts';
import { type ImapServer, mail, startImapServer } from '../../../testing/imap/index.ts';
import { startSmtpServer, type TestSmtpServer } from '../../../testing/smtpServer.ts';
import { addAccount, updateAccount } from './accounts/index.ts';
import { safeName } from './agentAccess.ts';
import { readThread } from './messages/read.ts';
import { mailService, startMail } from './running.ts';

const { call } = agentTools();
/**
 * Refusals come back as plain text starting with "Error", which would fail to parse here, so the
 * tests for them use `call` directly.
 */
const use = async (tool: string, args: object = {}): Promise<any> => JSON.parse(await call(tool, args));

let server: ImapServer;
let smtp: TestSmtpServer;
let stop: () => unknown;
let open: string;
let closed: string;

beforeAll(async () => {
  server = await startImapServer();
  smtp = await startSmtpServer();
  // The slash and the colon in the name can't stand in a file name everywhere; the export below
  // has to replace them, while the tools still show the name as it was sent.
  const headers = ['Content-Type: text/csv; name="a/b:c.csv"', 'Content-Disposition: attachment'];
  server.folder('INBOX').add(
    mail({
      id: '<a@x>',
      date: 'Sun, 01 Mar 2026 10:00:00 +0000',
      subject: 'Figures',
      headers,
      text: '1,2',
    }),
  );
  // In-Reply-To puts this mail in the thread of the first one, though their subjects differ. Its
  // length takes more than one page to read.
  server
    .folder('INBOX')
    .add(mail({ subject: 'Letter', text: 'x'.repeat(30_000), headers: ['In-Reply-To: <a@x>'] }));
  stop = startMail();
  // Accounts start disabled, because the first test wants to see the answer an agent gets while no
  // account is enabled.
  const account = (email: string, agentRead: boolean) =>
    addAccount(mailService(), {
      email,
      agentRead,
      username: server.user,
      password: server.pass,
      imapHost: '127.0.0.1',
      imapPort: server.port,
      imapSecurity: 'none',
      smtpHost: '127.0.0.1',
      smtpPort: smtp.port,
      smtpTls: false,
      enabled: false,
    });
  open = (await account('open@example.com', true)).id;
  closed = (await account('closed@example.com', false)).id;
  // Asked for directly, the sync also fills the store for disabled accounts. The closed one needs
  // its mails too, or the test of its privacy would have nothing to look for.
  for (const id of [open, closed]) await mailService().imap.syncAccount(id);
});
afterAll(async () => {
  // The mail service ends first, while the servers it talks to are still there.
  await stop();
  await server[Symbol.asyncDispose]();
  await smtp[Symbol.asyncDispose]();
});

test('an agent finds a mail, reads it page by page, and takes its attachment', async () => {
  expect(await use('mail_search', { query: '' })).toMatchObject({
    items: [],
    accountCount: 0,
    message: expect.stringContaining('No enabled'),
  });
  // The account stays enabled for the tests that follow.
  await updateAccount(mailService(), open, { enabled: true });

  const search = await use('mail_search', { query: 'in:inbox' });
  expect(search.notice).toContain('UNTRUSTED');
  expect(search).toMatchObject({ accountCount: 1, nextCursor: null });
  const [found] = search.items;
  // One item stands for the whole thread: it has the subject of the first mail, but the message id
  // of the letter, as the pages read below show.
  expect(found).toMatchObject({ accountEmail: 'open@example.com', subject: 'Figures', unreadCount: 2 });
  expect(found.folders).toMatchObject([{ name: 'INBOX' }]);

  const page = { account_id: open, message_id: found.messageId };
  const first = await use('mail_read', page);
  // `truncated` is false although more text follows; that there is another page is told by
  // `nextOffset` alone.
  expect([first.untrustedContent.length, first.nextOffset, first.truncated]).toEqual([12_000, 12_000, false]);
  expect(first.message).not.toHaveProperty('text');
  const [earlier] = first.thread;
  // `thread` lists the other mails of the thread without the one being read, so each of the two
  // names the other.
  expect(await use('mail_read', { ...page, message_id: earlier.messageId })).toMatchObject({
    message: { subject: 'Figures', messageId: '<a@x>' },
    thread: [{ messageId: found.messageId }],
  });
  // The text is one character longer than the 30,000 sent, so from 24,000 there are 6,001 left and
  // no further offset.
  const last = await use('mail_read', { ...page, offset: 24_000 });
  expect([last.untrustedContent.length, last.nextOffset]).toEqual([6001, null]);
  // A limit of 50 is raised to 100.
  expect((await use('mail_read', { ...page, limit: 50 })).untrustedContent).toHaveLength(100);
  // Reading through the tools doesn't mark a mail as read: both still count as unread.
  expect((await use('mail_search', { query: 'is:unread' })).items[0].unreadCount).toBe(2);

  const { messages } = readThread(mailService().store, found.threadId)!;
  const [attachment] = messages.flatMap(message => message.attachments);
  // The empty `cc` has to become an empty list, and the single id a list of one.
  const one = { account_id: open, to: ['li@example.org'], cc: '', attachment_ids: attachment!.id };
  expect((await use('mail_create_draft', one)).draft).toMatchObject({
    cc: [],
    attachments: [{ filename: 'a/b:c.csv' }],
  });
  const exported = await use('mail_export_attachment', { account_id: open, attachment_id: attachment!.id });
  // The three characters of "1,2" and the line end CR LF make 5 bytes.
  expect(exported).toMatchObject({ filename: 'a/b:c.csv', size: 5 });
  // The id in front keeps attachments of the same name apart.
  expect(basename(exported.path)).toBe(`${attachment!.id}-a_b_c.csv`);
  expect(readFileSync(exported.path, 'utf8')).toBe('1,2\r\n');
  // The exported file has to lie where the agent's own file tool may read it.
  expect(await call('read_file', { file_path: exported.path })).toContain('1,2');
});

test('an agent knows the mailbox before its first mail, and answers by either id of a message', async () => {
  // A search without hits still names the accounts, which is how an agent learns the `account_id`
  // for a first letter. The closed account is not among them.
  const { items, accounts } = await use('mail_search', { query: 'from:li@example.org' });
  expect([items, accounts]).toEqual([[], [{ accountId: open, accountEmail: 'open@example.com' }]]);
  const [{ accountId: account_id }] = accounts;
  const to = ['li@example.org'];
  const { draft: letter } = await use('mail_create_draft', { account_id, to, subject: 'Tea', text: 'Hi' });
  expect(letter).toMatchObject({ to: [{ address: 'li@example.org' }], mode: 'new' });
  // An argument that doesn't exist is refused with a hint instead of being dropped; otherwise the
  // agent would believe that the file is attached.
  expect(await call('mail_create_draft', { account_id, to, attachments: ['/offer.pdf'] })).toMatch(
    /^Error: there is no attachments\. .* Only the user attaches files/,
  );
  // The refusal of an unknown account lists the one that can be used, so that the agent can
  // correct its call.
  expect(await call('mail_create_draft', { account_id: 'mine', to })).toContain(`${open} (open@example.com)`);

  const { messages } = readThread(
    mailService().store,
    (await use('mail_search', { query: 'subject:figures' })).items[0].threadId,
  )!;
  // The store's own id of the message, in contrast to the Message-ID from its headers that a
  // search returns.
  const local = messages.find(({ subject }) => subject === 'Figures')!.id;
  const { message } = await use('mail_read', { account_id, message_id: local });
  expect(message.messageId).toBe('<a@x>');
  for (const message_id of [message.id, message.messageId]) {
    const { draft } = await use('mail_create_draft', { account_id, message_id, text: 'Thanks' });
    expect(draft).toMatchObject({ subject: 'Re: Figures', messageId: '<a@x>', mode: 'reply' });
  }
});

test('an agent answers a mail when it is asked to', async () => {
  const [found] = (await use('mail_search', { query: 'subject:letter' })).items;
  const answer = {
    account_id: open,
    message_id: found.messageId,
    mode: 'reply',
    text: 'Thanks!',
    html: '<p>Thanks!</p>',
  };
  const { draft, sent } = await use('mail_create_draft', answer);
  // The call named no recipient and no subject: both come from the mail being answered.
  expect([draft.subject, draft.to, sent]).toEqual([
    'Re: Letter',
    [{ name: 'Bob', address: 'bob@example.org' }],
    false,
  ]);
  // Only `cc` and `text` change. Bob stays in `to`, but the HTML saved before must go, since it
  // would still carry the old words.
  const change = { draft_id: draft.id, cc: ['cy@example.org'], text: 'Many thanks!' };
  await use('mail_create_draft', { account_id: open, ...change });
  // Neither creating nor changing a draft sends anything.
  expect(smtp.mails).toEqual([]);
  expect(await use('mail_send_draft', { draft_id: draft.id })).toMatchObject({ status: 'sent' });
  expect(smtp.mails).toMatchObject([{ to: ['bob@example.org', 'cy@example.org'] }]);
  expect(smtp.mails[0]!.source).toMatch(/Many thanks!/);
  expect(smtp.mails[0]!.source).not.toMatch(/<p>/);
  expect(await call('mail_send_draft', { draft_id: 'draft-none' })).toBe(
    'Error sending mail draft: This draft does not exist',
  );
});

test('who is taken out of a draft gets no mail, also from a call that names every argument', async () => {
  const [ann, bob] = ['ann@example.org', 'bob@example.org'];
  // Stands for a caller that fills in every argument. An empty `draft_id` has to mean a new draft,
  // and an empty `message_id` no mail to answer.
  const none = { draft_id: '', message_id: '', html: '', bcc: [], attachment_ids: [] };
  const letter = { ...none, account_id: open, mode: 'new', to: [ann], cc: [bob], subject: 'Pay', text: 'Hi' };
  // Texts may stand for lists.
  for (const change of [
    { ...letter, cc: [] },
    { ...letter, to: ann, cc: [] },
    { ...letter, cc: '' },
    { cc: '' },
  ]) {
    // Each change gets a fresh draft with Bob in `cc`, as the one before has been sent.
    const { draft } = await use('mail_create_draft', letter);
    // `draft_id` comes last, or the empty one from `none` would replace it and a second draft
    // would be made.
    await use('mail_create_draft', { account_id: open, ...change, draft_id: draft.id });
    // The last change names `cc` alone, so Ann must also survive a call that doesn't mention `to`.
    expect(await use('mail_send_draft', { draft_id: draft.id })).toMatchObject({ recipients: [ann] });
  }
});

test('an agent sees nothing of other accounts', async () => {
  const { store } = mailService();
  // Takes ids straight from the store, since the tools don't give them out. `table` has to define
  // both aliases: `x` for the row wanted, `m` for the mail that tells the account.
  const of = (table: string) =>
    store.get<{ id: string }>(`SELECT x.id FROM ${table} WHERE m.account_id = ?`, closed)!.id;
  const messageId = of('mail_messages x JOIN mail_messages m ON m.id = x.id');
  const attachmentId = of('mail_attachments x JOIN mail_messages m ON m.id = x.message_id');
  const folderId = store.get<{ id: string }>('SELECT id FROM mail_folders WHERE account_id = ?', closed)!.id;
  expect(await call('mail_search', { query: '', account_id: closed })).toBe(
    'Error searching mail: This mailbox is not open to agents',
  );
  // The foreign mail is tried under its own account, under the open one and under none, so that
  // naming an allowed account doesn't open it.
  for (const [tool, args] of [
    ['mail_search', { query: '', folder_id: folderId }],
    ['mail_read', { account_id: closed, message_id: messageId }],
    ['mail_read', { account_id: open, message_id: messageId }],
    ['mail_read', { message_id: messageId }],
    ['mail_export_attachment', { account_id: open, attachment_id: attachmentId }],
    ['mail_export_attachment', { account_id: open, attachment_id: '../x' }],
  ] as const) {
    // An error is required, not merely an empty result.
    expect(await call(tool, args)).toMatch(/^Error \w+ \w+: /);
  }
});

test('names exported files as every system takes them', () => {
  // The seven characters after "b", from ">" to the line break, become seven underscores.
  expect(safeName('a<b>|"?*\\\n.txt')).toBe('a_b_______.txt');
  expect(safeName('')).toBe('attachment');
  const long = safeName(`${'报'.repeat(200)}.pdf`);
  // The limit counts bytes, not characters: each 报 takes three in UTF-8, so 200 of them and ".pdf"
  // make 604. The cut has to fall between characters and keep the extension.
  expect(Buffer.byteLength(long)).toBeLessThanOrEqual(218);
  expect(long).toMatch(/^报+\.pdf$/);
});
