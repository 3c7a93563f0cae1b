/*
 * Tests drafts from the first save to the sent mail, against IMAP and SMTP servers that run within
 * the test. One service, one data directory and one account serve all tests: mails are put into
 * the IMAP folders, synced into the database and answered from there, and what arrives at the SMTP
 * server is compared. Mails and drafts stay from test to test, so some tests build on mails that
 * earlier ones have added, and the order matters. Only the list of sent mails is emptied each
 * time.
 */
import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type ImapServer, mail as source, startImapServer } from '../../../../testing/imap/index.ts';
import { addMailAccount } from '../../../../testing/mail.ts';
import { PATIENCE } from '../../../../testing/patience.ts';
import { startSmtpServer, type TestSmtpServer } from '../../../../testing/smtpServer.ts';
import type { MailAddress, MailDraftInput } from '../../../shared/records/mail.ts';
import { addAccount, updateAccount } from '../accounts/index.ts';
import { parseMime } from '../mime/parse.ts';
import { listOutbox, resolveOutbox, retryOutbox } from '../outbox/operations.ts';
import { createMailService, stopMailService } from '../service.ts';
import type { MailService } from '../types.ts';
import { registerUpload } from '../uploads.ts';
import { deleteDraft, listDrafts, saveDraft, sendDraft } from './index.ts';

let imap: ImapServer;
let smtp: TestSmtpServer;
let dataDir: string;
let mail: MailService;
let accountId: string;

beforeAll(async () => {
  imap = await startImapServer();
  smtp = await startSmtpServer();
  dataDir = mkdtempSync(join(tmpdir(), 'mail-drafts-'));
  mail = createMailService(dataDir, null);
  // The account starts switched off, so the tests fetch mail by calling syncAccount themselves.
  // The last test switches it on.
  const account = await addAccount(mail, {
    email: 'ann@example.com',
    password: 'secret',
    imapHost: '127.0.0.1',
    imapPort: imap.port,
    imapSecurity: 'none',
    smtpHost: '127.0.0.1',
    smtpPort: smtp.port,
    smtpTls: false,
    enabled: false,
  });
  accountId = account.id;
  addMailAccount(mail, { id: 'mail-2', email: 'second@example.com', enabled: 0 });
  // Ann is the user herself, and Bob stands both in From and, under another name, in To. A reply
  // to all has to leave out the one and name the other once, which gives 'bob cy' with dee in
  // copy.
  const letter = {
    id: '<l@x>',
    subject: 'Re: Plan',
    from: 'Bob <bob@example.org>',
    to: 'Ann <ann@example.com>, Cy <cy@example.org>, Robert <bob@example.org>',
    text: 'One\r\nTwo',
    headers: ['Cc: dee@example.org', 'References: <k@x>'],
  };
  imap.folder('INBOX').add(source(letter));
  // Turns the whole mail into a single CSV attachment, and directs answers to the list instead of
  // the sender.
  const list = [
    'Reply-To: list@example.org',
    'Content-Type: text/csv; name=a.csv',
    'Content-Disposition: attachment',
  ];
  imap.folder('INBOX').add(source({ subject: 'News', text: '1,2', headers: list }));
  await mail.imap.syncAccount(accountId);
});
afterAll(async () => {
  // The service stops while its directory and both servers still exist, as it may be using them
  // until then.
  await stopMailService(mail);
  rmSync(dataDir, { recursive: true });
  await smtp[Symbol.asyncDispose]();
  await imap[Symbol.asyncDispose]();
});
// Empties the array in place, since the server goes on adding to the same one. Thus mails[0] is
// the first mail of the current test.
beforeEach(() => smtp.mails.splice(0));

/**
 * An accountId in the input wins over the default, which the refusal of an unknown account relies
 * on. Saving is synchronous, so refusals are thrown and not returned as rejected promises.
 */
const draft = (input: MailDraftInput) => saveDraft(mail, { accountId, ...input });
const messageId = (subject: string): string =>
  mail.store.get<{ id: string }>('SELECT id FROM mail_messages WHERE subject = ?', subject)!.id;
const addresses = (people: MailAddress[]) => people.map(({ address }) => address.split('@')[0]).join(' ');
/**
 * Counts files, not uploads: a single upload accounts for two of them.
 */
const uploads = () => readdirSync(join(dataDir, 'mail', 'uploads')).length;
const upload = () => registerUpload(mail.store, { name: 'a.txt', bytes: Buffer.from('a') });

test.each([
  [{ mode: 'reply' }, 'Re: Plan', ['bob', '']],
  [{ mode: 'replyAll' }, 'Re: Plan', ['bob cy', 'dee']],
  [{ mode: 'forward' }, 'Fwd: Plan', ['', '']],
  [{ mode: 'reply', to: 'X@example.org , y@example.org', cc: [] }, 'Re: Plan', ['x y', '']],
  [
    { mode: 'reply', to: '"Li, Wei" <li@example.org>,y@example.org', cc: ['Bob <bob@b.c>'] },
    'Re: Plan',
    ['li y', 'bob'],
  ],
] as const)('answers with %j', (input, subject, [to, cc]) => {
  const answer = draft({ ...(input as MailDraftInput), messageId: messageId('Re: Plan') });
  expect([answer.subject, addresses(answer.to), addresses(answer.cc)]).toEqual([subject, to, cc]);
  // Two empty lines come first, as room for the author's words. Only the title and the last three
  // lines are compared, because what stands between them differs between a reply and a forward.
  const [, , title, ...lines] = answer.text.split('\n');
  expect([title, ...lines.slice(-3)]).toEqual(['---- Original message ----', '> One', '> Two', '> ']);
  // The draft reports the Message-ID of the answered mail, whereas the input named it by its id in
  // the database.
  expect(answer).toMatchObject({ messageId: '<l@x>', createdBy: 'user' });
});

test('says whose words an answer quotes, and keeps a forwarded mail as it was laid out', async () => {
  const about = { from: 'Marta <m@example.org>', to: 'Ann <ann@example.com>', subject: 'Offer' };
  const headers = ['Content-Type: multipart/related; boundary=x'];
  const parts = [
    '--x\r\nContent-Type: text/html\r\n',
    '<html><head><title>x</title></head><body bgcolor="red"><table><tr><td>3.42</td></tr></table><img src="cid:l@x"></body>',
    '--x\r\nContent-Type: image/png; name=l.png\r\nContent-ID: <l@x>\r\n',
    'picture\r\n--x--',
  ];
  imap.folder('INBOX').add(source({ ...about, headers, text: parts.join('\r\n') }));
  await mail.imap.syncAccount(accountId);
  const to = 'bob@example.org';
  const reply = draft({ mode: 'reply', messageId: messageId('Offer') });
  // This mail has only HTML, so the quote is drawn from it: the cell's 3.42 is there, the title in
  // the head is not.
  expect(reply.text).toBe('\n\n---- Original message ----\nOn 2 March 2026, 10:00, Marta wrote:\n> 3.42');
  expect(reply.forwarded).toBeUndefined();
  const { id, text } = draft({ mode: 'forward', messageId: messageId('Offer'), to });
  const head = [
    'From: Marta <m@example.org>',
    'Date: 2 March 2026 10:00',
    'Subject: Offer',
    'To: Ann <ann@example.com>',
  ];
  expect(text.split('\n').slice(2)).toEqual(['---- Original message ----', ...head, '> 3.42']);
  // The new HTML has nothing of the original mail. It must still go out below these words with its
  // table and picture, because it is kept apart from what the author edits.
  draft({ id, text: `Have a look${text}`, html: '<p>Have a <b>look</b></p>' });
  await sendDraft(mail, id);
  const { attachments, htmlBody, textBody } = await parseMime(Buffer.from(smtp.mails[0]!.source), {
    attachmentsDir: join(dataDir, 'sent'),
    accountId,
    messageKey: 'k',
  });
  expect(htmlBody).toContain('<p>Have a <b>look</b></p>');
  // A body can't stand inside another one, so it becomes a div that keeps its attributes.
  expect(htmlBody).toContain(
    '<div bgcolor="red"><table><tr><td>3.42</td></tr></table><img src="cid:l@x"></div>',
  );
  expect(htmlBody).toContain('<p>---- Original message ----<br>From: Marta &lt;m@example.org&gt;<br>');
  expect(textBody).toMatch(/^Have a look\n\n---- Original message ----\nFrom: Marta/);
  // The picture keeps its content id and counts as inline, so the cid in the forwarded HTML still
  // finds it.
  expect(attachments).toMatchObject([{ filename: 'l.png', contentId: 'l@x', inline: true }]);

  // Here only plain text is given. The HTML part is made from it, with '<' escaped, while the
  // plain part keeps the character; both get the original mail below.
  const brief = draft({ mode: 'forward', messageId: messageId('Offer'), to, text: '1 < 2' });
  await sendDraft(mail, brief.id);
  expect(smtp.mails[1]!.source).toMatch(/<p>1 &lt; 2<\/p>[\s\S]*<table>/);
  expect(smtp.mails[1]!.source).toMatch(/1 < 2\r\n\r\n---- Original message/);
});

// Each row gives a subject, what differs from a mail by Ann to Bob with Dee in copy, and who gets
// a reply and a reply to all. A Reply-To with a foreign address wins when the mail went to Ann
// alone, as with Kim. One that names only own accounts is passed over while there are other
// readers. Where nobody else is left, as in the trial by the website, the own address stays so
// that the answer has a recipient.
test.each([
  ['to Bob', { to: 'Bob <bob@example.org>' }, 'bob', 'bob dee'],
  ['to oneself', { to: 'Ann <ann@example.com>' }, 'ann', 'dee'],
  ['with answers to the own accounts', { replyTo: 'Ann@Example.com, second@example.com' }, 'bob', 'bob dee'],
  ['with answers elsewhere', { replyTo: 'office@example.com', folder: 'Sent' }, 'bob', 'bob dee'],
  ['under another name', { from: 'info@example.com', folder: 'Sent' }, 'bob', 'bob dee'],
  ['by the website', { to: 'ann@example.com', replyTo: 'Kim <kim@example.org>' }, 'kim', 'kim dee'],
  [
    'by the website, to try it',
    { to: 'ann@example.com', cc: '', replyTo: 'second@example.com' },
    'second',
    'second',
  ],
  [
    'by the website, which keeps a copy',
    { to: 'ann@example.com', cc: '', replyTo: 'Kim <kim@example.org>', folder: 'Sent' },
    'kim',
    'kim',
  ],
])('an answer to a mail in the own name goes to its readers, or to who asks in it: %s', async (...row) => {
  const [subject, about, reply, replyAll] = row;
  const written = { from: 'Ann <ann@example.com>', to: 'bob@example.org', cc: 'dee@example.org', ...about };
  const { replyTo, folder = 'INBOX', cc, ...head } = { replyTo: '', folder: 'INBOX', ...written };
  // An empty cc or replyTo leaves its header out altogether, instead of sending one without a
  // value.
  const headers = [cc && `Cc: ${cc}`, replyTo && `Reply-To: ${replyTo}`].filter(Boolean);
  imap.folder(folder).add(source({ ...head, subject, text: 'Hello', headers }));
  await mail.imap.syncAccount(accountId);
  const peopleOf = (mode: 'reply' | 'replyAll') => {
    const answer = draft({ mode, messageId: messageId(subject) });
    // To and Cc are joined, so this checks who gets the answer but not in which field.
    return addresses([...answer.to, ...answer.cc]);
  };
  expect([peopleOf('reply'), peopleOf('replyAll')]).toEqual([reply, replyAll]);
});

test('forwards what there is room for, and names the other files, the pictures of the text first', async () => {
  const part = (name: string, type: string, more = '') =>
    `--x\r\nContent-Type: ${type}; name=${name}\r\n${more}\r\n${name}`;
  const logos = Array.from({ length: 3 }, (_, at) =>
    part(`logo${at}.png`, 'image/png', `Content-ID: <logo${at}>\r\n`),
  );
  const files = Array.from({ length: 19 }, (_, at) => part(`${at}.pdf`, 'application/pdf'));
  const html =
    '--x\r\nContent-Type: text/html\r\n\r\n<img src="cid:logo0"><img src="cid:logo1"><img src="cid:logo2">';
  const text = [html, ...logos, ...files, '--x--'].join('\r\n');
  const headers = ['Content-Type: multipart/related; boundary=x'];
  imap.folder('INBOX').add(source({ subject: 'Long thread', headers, text }));
  await mail.imap.syncAccount(accountId);
  // As if it were too large to be kept.
  mail.store.run("UPDATE mail_attachments SET storage_path = NULL WHERE filename = '7.pdf'");
  // There are 3 logos and 19 PDFs. One PDF has no stored file, which leaves 21 for 20 places: the
  // 18 other PDFs all go, and one logo has to stay behind.
  const forward = draft({ mode: 'forward', messageId: messageId('Long thread') });
  const names = forward.attachments.map(({ filename }) => filename);
  expect([names.length, names.filter(name => name.endsWith('.pdf')).length]).toEqual([20, 18]);
  const [, line] = /^\n\nNot attached: (.+)\n\n---- Original message ----\n/.exec(forward.text)!;
  // The file that isn't stored is named along with the logo that found no room. Which logo that is
  // stays open.
  expect(line!.split(', ').sort()).toEqual(['7.pdf', expect.stringMatching(/^logo\d\.png$/)]);

  const note = { text: 'For you', html: '<p>For you</p>' };
  // Words given at once take the place of the quoted text, yet the note on missing files is added
  // to both versions, or the author would not learn of it.
  const brief = draft({ mode: 'forward', messageId: messageId('Long thread'), ...note });
  expect(brief).toMatchObject({
    text: `For you\n\nNot attached: ${line}`,
    html: `<p>For you</p><p>Not attached: ${line}</p>`,
  });
});

// The title is recognised in more than one language, whichever the draft was begun in. A line
// typed in the same style must not be taken for it. Needs the mail 'Offer' from the test further
// above.
test.each(['---- Original message ----', '---- 原邮件 ----'])(
  'only the line above a quoted mail begins it: %s',
  async title => {
    const typed = 'Hi\n\n---- What to bring ----\nThe contract and 400 euros';
    const { id } = draft({ mode: 'forward', messageId: messageId('Offer'), to: 'bob@example.org' });
    draft({ id, text: `${typed}\n\n${title}\n> 3.42` });
    await sendDraft(mail, id);
    const sent = smtp.mails[0]!.source;
    // Once in the plain part and once in the HTML part. If the typed line counted as the title,
    // the words below it would be missing from the HTML.
    expect(sent.match(/400 euros/g)).toHaveLength(2);
    expect(sent).toMatch(/400 euros<\/p>[\s\S]*<table>/);
  },
);

test('keeps what a change leaves open', () => {
  const { id, ...answer } = draft({ mode: 'replyAll', messageId: messageId('Re: Plan'), text: '' });
  // Makes all other drafts older, so the changed one has to come first in the list even if they
  // were saved within the same millisecond.
  mail.store.run("UPDATE mail_drafts SET updated_at = '2026' WHERE id <> ?", id);
  // Mode and messageId count only when a draft is begun. Here they name another mail, and the
  // draft still answers the first one, with only its text and time changed.
  const changed = draft({ id, text: 'New', mode: 'new', messageId: messageId('News') });
  expect(changed).toEqual({ ...answer, id, text: 'New', updatedAt: expect.any(String) });
  expect(listDrafts(mail, accountId)[0]!.id).toBe(id);
  expect(addresses(draft({ mode: 'reply', messageId: messageId('News') }).to)).toBe('list');
});

test('never writes over a version that the author has not seen', () => {
  const { id, updatedAt } = draft({ text: 'Seen' });
  // A change that names the current updatedAt is accepted; one that names another time is refused
  // and leaves the text alone.
  expect(draft({ id, subject: 'A', replaces: updatedAt }).text).toBe('Seen');
  expect(() => draft({ id, text: 'Late', replaces: '2026-01-01T00:00:00.000Z' })).toThrow(
    'changed meanwhile',
  );
  // Saving with nothing but the id changes no content, so it serves to read the draft.
  expect(draft({ id }).text).toBe('Seen');
});

// The counts lie one past their limits: 101 recipients, 2 MiB and one character of text, 21
// attachments. The comma at the end of 'a@b,' leaves an empty address behind it, which is refused
// and not skipped.
test.each([
  [{ to: 'a@b,' }, 'This is no email address: (empty)'],
  [{ to: ['a b@c'] }, 'a b@c'],
  [{ cc: Array(101).fill('a@b') }, '100 recipients'],
  [{ text: 'x'.repeat(2 * 1024 * 1024 + 1) }, 'too long'],
  [{ mode: 'x' }, 'new, a reply'],
  [{ mode: 'reply', messageId: 'msg-none' }, 'does not exist'],
  [{ attachments: Array(21).fill({ uploadId: 'x' }) }, '20 attachments'],
  [{ attachments: [{ uploadId: '../x' }] }, 'Attach an uploaded file'],
  [{ attachments: [{ id: 'upload-none' }] }, 'is gone'],
  [{ id: 'draft-none' }, 'does not exist'],
  [{ accountId: 'none' }, 'account does not exist'],
])('refuses %j', (input, reason) => {
  expect(() => draft(input as MailDraftInput)).toThrow(reason);
});

test('keeps uploads as long as a draft carries them', async () => {
  const { id: uploadId } = await upload();
  // Both drafts carry the same upload, once named by uploadId and once by id.
  const [one, other] = [draft({ attachments: [{ uploadId }] }), draft({ attachments: [{ id: uploadId }] })];
  draft({ id: one.id, text: 'x' });
  // The first draft gives the upload up, but the other still carries it, so both its files stay.
  // They go only when that draft is deleted.
  draft({ id: one.id, attachments: [] });
  expect(uploads()).toBe(2);
  deleteDraft(mail, other.id);
  expect(uploads()).toBe(0);
  expect(() => deleteDraft(mail, other.id)).toThrow('does not exist');
});

test('sends a draft once, with what it carries', async () => {
  const { id: uploadId } = await upload();
  const forward = draft({ mode: 'forward', messageId: messageId('News'), to: 'bob@example.org' });
  expect(forward.attachments).toMatchObject([{ filename: 'a.csv', size: 5 }]);
  // A given list replaces the old one, so the forwarded file has to be named again next to the
  // upload. Entries that a draft returned can be handed back as they are.
  const attachments = [...forward.attachments, { uploadId }];
  draft({ id: forward.id, attachments });
  // Two calls at once, as from a double click. The second must join the first: both get the same
  // item, and one mail goes out.
  const items = await Promise.all([sendDraft(mail, forward.id), sendDraft(mail, forward.id)]);
  expect(items[0]).toMatchObject({ status: 'sent', draftId: forward.id, sentAppendStatus: 'stored' });
  expect(items[1]).toEqual(items[0]);
  expect(smtp.mails).toHaveLength(1);
  for (const part of ['a.csv', 'a.txt', 'References: ', 'Subject: Fwd: News']) {
    expect(smtp.mails[0]!.source).toContain(part);
  }
  const copies = imap.folder('Sent').mails.filter(({ raw }) => raw.includes('Fwd: News'));
  expect(copies).toHaveLength(1);
  expect(listDrafts(mail).map(({ id }) => id)).not.toContain(forward.id);
  // The upload leaves with the draft that was sent, as no other draft carries it.
  expect(uploads()).toBe(0);
  await expect(sendDraft(mail, 'draft-none')).rejects.toMatchObject({ status: 404 });
});

test('sends a changed draft under the same identity after a failure', async () => {
  const { id } = draft({ to: 'refused@example.org', text: 'old' });
  const failure = await sendDraft(mail, id).catch(error => error);
  expect(failure).toMatchObject({
    status: 400,
    details: { outboxStatus: 'failed', outboxId: expect.stringMatching(/^out-/) },
  });
  draft({ id, to: 'bob@example.org', text: 'new' });
  const item = await sendDraft(mail, id);
  // The changed draft goes out as the second attempt of the same outbox item, not as a new one
  // beside the failed one.
  expect(item).toMatchObject({ id: failure.details.outboxId, status: 'sent', attempts: 2 });
  expect(smtp.mails[0]!.source).toContain('new');
});

test('blocks a draft that may have arrived until the user decides', async () => {
  const { id } = draft({ to: 'bob@example.org' });
  // The mail reaches the server, but the answer to it is lost, so the sender can't know whether it
  // arrived.
  smtp.lose('answer');
  await expect(sendDraft(mail, id)).rejects.toMatchObject({
    status: 409,
    details: { outboxStatus: 'uncertain' },
  });
  // Trying again must not transmit anything, or Bob might get the mail twice. The count of one
  // below proves it.
  const again = await sendDraft(mail, id).catch(error => error);
  expect(again).toMatchObject({
    status: 409,
    details: { outboxStatus: 'uncertain', outboxId: expect.stringMatching(/^out-/) },
  });
  expect(smtp.mails).toHaveLength(1);
  // The user's word that it was not sent frees the draft, and the next attempt goes on with the
  // same outbox item.
  await resolveOutbox(mail, again.details.outboxId, 'not_sent');
  expect(await sendDraft(mail, id)).toMatchObject({ id: again.details.outboxId, status: 'sent' });
  expect(listOutbox(mail, accountId)[0]!.id).toBe(again.details.outboxId);
});

test('nobody changes a draft from the moment it is sent until its fate is known', async () => {
  const { id } = draft({ to: 'bob@example.org', text: '400' });
  // Checks the lock from every side: changing and deleting are refused with the given status, and
  // the list still shows the old text.
  const isHeld = (outboxStatus: string) => {
    const held = expect.objectContaining({
      status: 409,
      code: 'DRAFT_ON_ITS_WAY',
      details: { outboxStatus },
    });
    expect(() => draft({ id, text: '500' })).toThrow(held);
    expect(() => deleteDraft(mail, id)).toThrow(held);
    expect(listDrafts(mail).find(other => other.id === id)).toMatchObject({ outboxStatus, text: '400' });
  };
  smtp.refuse(550);
  const refused = sendDraft(mail, id).catch(error => error);
  // Nothing is awaited between the call and this check, so sendDraft has to put the mail in the
  // outbox before it first waits. Otherwise a change could slip in.
  isHeld('queued');
  expect((await refused).details.outboxStatus).toBe('failed');
  expect(draft({ id })).toMatchObject({
    outboxStatus: 'failed',
    outboxError: expect.stringContaining('status 550'),
  });

  smtp.refuse(null);
  // The server takes the mail but holds back its answer until speak is called, which keeps the
  // draft in the state 'sending' for as long as the check needs.
  const speak = smtp.fallSilent();
  const sending = sendDraft(mail, id);
  await vi.waitFor(() => expect(smtp.mails).toHaveLength(1), PATIENCE);
  isHeld('sending');
  speak();
  await sending;
  // Once the mail is sent its draft is gone, so a late change is refused as unknown, no longer as
  // held.
  expect(() => draft({ id, text: '500' })).toThrow('does not exist');

  const other = draft({ key: 'written-twice', to: 'bob@example.org', text: 'Hello' });
  await sendDraft(mail, other.id);
  // The key was used by a draft that has already been sent. It must not lead back to that one: the
  // new text has to go out as a mail of its own.
  const late = draft({ key: 'written-twice', to: 'bob@example.org', text: 'Hello, Bob' });
  await sendDraft(mail, late.id);
  expect(smtp.mails.at(-1)!.source).toContain('Hello, Bob');
});

test('what was changed after a mail was refused does not go with that mail', async () => {
  const { id } = draft({ to: 'bob@example.org', text: '400' });
  smtp.refuse(550);
  const { details } = await sendDraft(mail, id).catch(error => error);
  // The change parts the draft from the refused mail. The outbox keeps the mail as it was, so the
  // retry sends 400 while 500 stays behind as a draft without any outbox status.
  draft({ id, text: '500' });
  smtp.refuse(null);
  expect(await retryOutbox(mail, details.outboxId)).toMatchObject({ status: 'sent' });
  const left = listDrafts(mail).find(other => other.id === id);
  expect(left).toMatchObject({ text: '500' });
  expect(left).not.toHaveProperty('outboxStatus');
  await sendDraft(mail, id);
  // Takes the line with the amount out of each mail, in the order in which they arrived.
  expect(smtp.mails.map(({ source }) => /\r\n([45]00)\r\n/.exec(source)?.[1])).toEqual(['400', '500']);
});

test('agents write and send only where the user lets them', async () => {
  const asAgent = (input: MailDraftInput = {}) =>
    saveDraft(mail, { accountId, to: 'bob@example.org', ...input }, 'agent');
  const { id } = draft({ to: 'bob@example.org' });
  expect(() => asAgent()).toThrow('not open to agents');
  // The account is both switched off and closed to agents, and being switched off is reported
  // first. With that out of the way, the next attempt meets the other reason.
  await expect(sendDraft(mail, id, 'agent')).rejects.toThrow('switched off');
  await updateAccount(mail, accountId, { enabled: true });
  await expect(sendDraft(mail, id, 'agent')).rejects.toThrow('not open to agents');
  await updateAccount(mail, accountId, { agentRead: true, enabled: false });
  // With agentRead an agent may write drafts even while the account is switched off; only sending
  // needs it switched on.
  const own = asAgent({ text: 'Hi' });
  expect(own.createdBy).toBe('agent');
  await expect(sendDraft(mail, own.id, 'agent')).rejects.toThrow('switched off');
  await updateAccount(mail, accountId, { enabled: true });
  expect(await sendDraft(mail, own.id, 'agent')).toMatchObject({ status: 'sent' });
  expect(existsSync(join(dataDir, 'mail', 'uploads'))).toBe(true);

  // The agent gives only its own words and replaces them once more. The mail still goes out with
  // the title and the original text below them, so an agent can't drop them by accident.
  const note = asAgent({ mode: 'forward', messageId: messageId('Re: Plan'), text: 'First' });
  asAgent({ id: note.id, text: 'Please pack this' });
  await sendDraft(mail, note.id, 'agent');
  expect(smtp.mails.at(-1)!.source).toMatch(
    /Please pack this\r\n\r\n---- Original message ----\r\n[\s\S]*One\r\n/,
  );
});
