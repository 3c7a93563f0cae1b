/*
 * Runs a real `Outbox` against a local SMTP server and a mail database, with an array in place of
 * the Sent folder. The server can be told to drop the line, refuse or fall silent, and SQL
 * triggers play a full disk. What the tests watch above all is the number of mails that reach the
 * server, next to the stored status, the attempts, the drafts and the events.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { addMailAccount, openMailBase } from '../../../../testing/mail.ts';
import { PATIENCE } from '../../../../testing/patience.ts';
import { type SmtpMishap, startSmtpServer, type TestSmtpServer } from '../../../../testing/smtpServer.ts';
import { initDb, queryAll } from '../../../models/db.ts';
import { keepTrying } from '../../../models/keepTrying.ts';
import { accountRow } from '../accounts/accountRow.ts';
import type { OutboxRow } from '../database/rows.ts';
import { Outbox } from './index.ts';

let server: TestSmtpServer;
let base: ReturnType<typeof openMailBase>;
let outbox: Outbox;
/** The Sent folder of the account. */
let sent: Buffer[];
/**
 * While false, storing a copy throws, as with an account that has no such folder.
 */
let hasSentFolder: boolean;

beforeEach(async () => {
  server = await startSmtpServer();
  base = openMailBase();
  addMailAccount(base, { smtp_port: server.port });
  sent = [];
  hasSentFolder = true;
  outbox = createOutbox();
});
afterEach(async () => {
  // The outbox stops first, as its running work still writes to the database and talks to the
  // server.
  await outbox.stop();
  await base.close();
  await server[Symbol.asyncDispose]();
});

/**
 * A function, since one test needs a second outbox on the same database, as after a restart.
 */
const createOutbox = () =>
  new Outbox(base, {
    appendToSent: async (_accountId, raw) => {
      if (!hasSentFolder) throw new Error('no folder');
      sent.push(raw);
    },
    // Finds copies by their Message-ID in the raw bytes. The outbox looks only at how many numbers
    // come back.
    findInSent: async (_accountId, id) => sent.filter(raw => raw.includes(id)).map((_, index) => index + 1),
  });

const people = (...addresses: string[]) => addresses.map(address => ({ name: '', address }));

/**
 * Queues a mail to three people, one each in To, Cc and Bcc; `more` replaces whole fields of the
 * message.
 */
function enqueue(more: object = {}): Promise<OutboxRow> {
  // Repeated calls share one draft. It is made anew if an earlier mail took it along.
  base.store.run(
    `INSERT INTO mail_drafts (id, account_id, created_at, updated_at) VALUES ('draft-1', 'mail-1', 't', 't')
     ON CONFLICT DO NOTHING`,
  );
  // This draft has no `version`, so it is deleted after sending without comparing dates.
  return outbox.enqueue({
    account: accountRow(base.store, 'mail-1'),
    draft: {
      id: 'draft-1',
      subject: '你好',
      textBody: 'Line\n.\nend',
      htmlBody: '',
      inReplyTo: '<a@x>',
      references: ['<b@x>', '<a@x>'],
    },
    to: people('bob@example.org'),
    cc: people('cy@example.org'),
    bcc: people('dee@example.org'),
    attachments: [{ filename: '表.csv', contentType: 'text/csv', content: Buffer.from('1,2') }],
    ...more,
  });
}

/**
 * Gives pairs such as `[1, 'accepted']`.
 */
const attempts = () =>
  base.store.all<any>('SELECT attempt, status FROM mail_send_attempts ORDER BY attempt').map(Object.values);
const drafts = () => base.store.all('SELECT id FROM mail_drafts').length;
const statuses = () => base.events('mail_outbox_updated').map(({ status }) => status);

test('sends a message once, with a copy for the Sent folder', async () => {
  const { id, rfc_message_id: messageId } = await enqueue();
  const item = await outbox.send(id);
  expect(item).toMatchObject({ status: 'sent', attempts: 1, error: null, sent_append_status: 'stored' });
  const [mail] = server.mails;
  expect(mail).toMatchObject({
    from: 'ann@example.com',
    to: ['bob@example.org', 'cy@example.org', 'dee@example.org'],
  });
  for (const part of [
    messageId,
    'From: Ann <ann@example.com>',
    'To: bob@example.org',
    'In-Reply-To: <a@x>',
  ]) {
    expect(mail!.source).toContain(part);
  }
  // The Bcc recipient is in the envelope above, but must not show in the text.
  expect(mail!.source).not.toContain('dee@example.org');
  expect(mail!.source).toContain('Line\r\n.\r\nend');
  expect(sent.map(String)).toEqual([mail!.source]);
  expect(drafts()).toBe(0);
  // Neither call may do anything for a finished item, as the counts and events below show.
  expect(await outbox.send(id)).toMatchObject({ status: 'sent' });
  expect(await outbox.storeSent(id)).toMatchObject({ sent_append_status: 'stored' });
  expect([server.mails.length, sent.length, attempts()]).toEqual([1, 1, [[1, 'accepted']]]);
  // The second `sent` tells of the stored copy; sending and storing once more have added no event.
  expect(statuses()).toEqual(['queued', 'sending', 'sent', 'sent']);
});

// Before the text is on its way the mail can't have arrived, so the failure is certain and `retry`
// may send at once.
test.each(['login', 'sender'] as SmtpMishap[])(
  'a line lost before the text (%s) is a failure',
  async moment => {
    const { id, rfc_message_id } = await enqueue();
    server.lose(moment);
    await expect(outbox.send(id)).rejects.toMatchObject({
      status: 400,
      details: { outboxStatus: 'failed' },
      message: expect.stringMatching(/^The message has not been sent: the mail server can’t be reached/),
    });
    expect(drafts()).toBe(1);
    const item = await outbox.retry(id);
    // The broken attempt counts, and the second one carries the same Message-ID.
    expect(item).toMatchObject({ status: 'sent', attempts: 2, rfc_message_id });
    expect(server.mails).toHaveLength(1);
  },
);

// Once text has left, a lost line tells nothing about arrival: neither `send` nor `retry` may go
// on before the question is settled.
test.each(['half the text', 'answer'] as SmtpMishap[])(
  'a line lost with %s leaves it to the user',
  async moment => {
    const { id } = await enqueue();
    server.lose(moment);
    await expect(outbox.send(id)).rejects.toMatchObject({
      status: 409,
      details: { outboxStatus: 'uncertain' },
    });
    await expect(outbox.send(id)).rejects.toThrow('isn’t sent again');
    await expect(outbox.retry(id)).rejects.toThrow('Find out first');
    expect(await outbox.reconcile(id)).toMatchObject({ found: false, status: 'uncertain' });
    expect(attempts()).toEqual([[1, 'uncertain']]);
    expect(outbox.get(id).error).toMatch(/ended while the message was being sent$/);
    // With `answer` the server has the whole mail and only its reply was lost, so a copy in the
    // Sent folder can settle it. With half the text nothing arrived, and the user says so.
    if (moment === 'answer') {
      sent.push(Buffer.from(server.mails[0]!.source));
      expect(await outbox.reconcile(id)).toMatchObject({
        found: true,
        status: 'sent',
        sent_append_status: 'stored',
      });
      expect(drafts()).toBe(0);
    } else {
      await expect(outbox.resolveUncertain(id, 'maybe')).rejects.toThrow();
      expect(await outbox.resolveUncertain(id, 'not_sent')).toMatchObject({ status: 'failed' });
      expect(await outbox.retry(id)).toMatchObject({ status: 'sent' });
    }
    // One mail in both cases: the first delivery for `answer`, the one from `retry` otherwise.
    expect(server.mails).toHaveLength(1);
    await expect(outbox.resolveUncertain(id, 'sent')).rejects.toThrow('is known');
  },
);

test('tells what the server refused, and nothing else', async () => {
  // With a single recipient who is refused, nobody is left and the sending fails.
  const { id } = await enqueue({ to: people('refused@example.org'), cc: [], bcc: [] });
  await expect(outbox.send(id)).rejects.toThrow(
    'SMTP sending failed · server status 550 · at RCPT TO · refused: refused@example.org',
  );
  const existing = outbox.get(id);
  // Refills the failed item, now for one good and one refused recipient. That makes it `queued`,
  // so the same `existing` is turned down on the next line.
  await enqueue({ existing, cc: people('refused@example.org'), bcc: [] });
  await expect(enqueue({ existing })).rejects.toThrow('changed meanwhile');
  // An answer with a code is certain, so this gives `failed` and not `uncertain`.
  server.refuse(552);
  await expect(outbox.send(id)).rejects.toMatchObject({ details: { outboxStatus: 'failed' } });
  expect(outbox.get(id).error).toMatch(/too large for the server · .*server status 552/);
  server.refuse(null);
  // The third attempt after 550 and 552. One of the two recipients is refused, yet the mail is
  // `sent` and `error` names who was left out.
  expect(await outbox.retry(id)).toMatchObject({
    status: 'sent',
    attempts: 3,
    error: expect.stringMatching(/refused 1 of.* · refused@example.org$/),
  });
  base.secrets.save('mail-1', 'wrong');
  const refused = await enqueue();
  await expect(outbox.send(refused.id)).rejects.toThrow('refuses the user name or the password');
  // The test of an account passes on the server's error itself, unlike `send`.
  await expect(outbox.testAccount('mail-1')).rejects.toMatchObject({ responseCode: 535 });
  await expect(enqueue({ to: [], cc: [], bcc: [] })).rejects.toThrow('at least one recipient');
});

test('what became of a mail is stored as soon as the disk has room for it', async () => {
  const { id } = await enqueue();
  // Stops only the change to `sent`, so the mail does go out and just its outcome can't be stored.
  base.store.run(`CREATE TRIGGER full BEFORE UPDATE ON mail_outbox WHEN new.status = 'sent'
    BEGIN SELECT raise(ABORT, 'disk is full'); END`);
  // No error, as the server has the mail; the row merely lags behind.
  expect(await outbox.send(id)).toMatchObject({ status: 'sending' });
  base.store.run('DROP TRIGGER full');
  // An empty task is enough to have the waiting ones run again.
  keepTrying(() => {});
  expect([outbox.get(id).status, drafts(), attempts()]).toEqual(['sent', 0, [[1, 'accepted']]]);
  // The late copy is started without anybody waiting for it, hence the polling.
  await vi.waitFor(() => expect(outbox.get(id).sent_append_status).toBe('stored'), PATIENCE);
});

test('a mail whose sending could not begin, as the disk was full, isn’t on its way', async () => {
  const [first, second] = [await enqueue(), await enqueue()];
  // Stops any change of an item, so that not even `sending` can be stored and nothing reaches the
  // server.
  base.store.run(
    `CREATE TRIGGER full BEFORE UPDATE ON mail_outbox BEGIN SELECT raise(ABORT, 'disk is full'); END`,
  );
  for (const { id } of [first, second]) await expect(outbox.send(id)).rejects.toThrow('disk is full');
  base.store.run('DROP TRIGGER full');
  // Sent before the waiting writes have run: these may mark only the first item as `failed`, since
  // the second is no longer `queued`.
  await outbox.send(second.id);
  keepTrying(() => {});
  expect([first, second].map(({ id }) => outbox.get(id).status)).toEqual(['failed', 'sent']);
  expect(statuses()).toContain('failed');
});

// The copy has a status of its own, and trying it again must leave the count of mails at one.
test('a copy that can’t be stored sends nothing again', async () => {
  hasSentFolder = false;
  const { id } = await enqueue();
  expect(await outbox.send(id)).toMatchObject({ status: 'sent', sent_append_status: 'failed' });
  hasSentFolder = true;
  expect(await outbox.storeSent(id)).toMatchObject({ sent_append_status: 'stored', sent_append_error: null });
  expect(server.mails).toHaveLength(1);
});

test('settles what is under way when mail closes, and what a killed backend left, and tells both once', async () => {
  // The notices go into the main database, not the one for mail.
  initDb();
  const { id } = await enqueue();
  const other = await enqueue();
  // The server takes the mail but gives no answer, so `stop` strikes after the text has left.
  server.fallSilent();
  const sending = outbox.send(other.id).catch(error => error.details.outboxStatus);
  await vi.waitFor(() => expect(server.mails).toHaveLength(1), PATIENCE);
  await outbox.stop();
  expect(await sending).toBe('uncertain');
  await expect(outbox.send(id)).rejects.toThrow('closing');
  expect(outbox.get(id).status).toBe('queued');

  // Leaves the row as a process killed in the middle of sending would.
  base.store.run("UPDATE mail_outbox SET status = 'sending' WHERE id = ?", id);
  outbox = createOutbox();
  // Counts only the item left in `sending`; the other was already `uncertain` when the outbox
  // closed, but its notice is given here as well.
  expect(outbox.recoverInterrupted()).toBe(1);
  expect(outbox.get(id)).toMatchObject({ status: 'uncertain', error: expect.stringMatching(/ended while/) });
  expect(outbox.recoverInterrupted()).toBe(0);
  const notice = { content: expect.stringMatching(/“你好” to bob@example.org, cy@example.org, dee@/) };
  // Two notices after two runs: each item was told once.
  expect(queryAll("SELECT content FROM message_log WHERE type = 'agent_notice'")).toEqual([notice, notice]);
});
