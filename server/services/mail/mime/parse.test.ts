/*
 * Feeds whole mail sources to parseMime and checks the records and the attachment files that come
 * out, from ordinary mails to undeclared charsets and sources of many megabytes. Each test gets a
 * fresh attachments folder, which `parse` passes on with a fixed account and message key. Tests
 * that need raw bytes, an arrival date or another folder call parseMime themselves.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { mail } from '../../../../testing/imap/index.ts';
import { normalizedSubject } from './headers.ts';
import { type MessageRecord, parseMime, UnreadableMail } from './parse.ts';

let attachmentsDir: string;
beforeEach(() => {
  attachmentsDir = mkdtempSync(join(tmpdir(), 'mail-parse-'));
});
afterEach(() => rmSync(attachmentsDir, { recursive: true }));

const parse = (source: string, limits = {}): Promise<MessageRecord> =>
  parseMime(Buffer.from(source), { attachmentsDir, accountId: 'mail-1', messageKey: 'k', limits });

/** A mail with the given parts, each a list of its header lines and its content. */
const multipart = (...parts: [...headers: string[], content: string][]): string => {
  // The last entry of a part is its content; the empty string before it becomes the blank line
  // that ends the headers.
  const lines = parts.flatMap(part => ['--x', ...part.slice(0, -1), '', part.at(-1)!]);
  const headers = ['Content-Type: multipart/mixed; boundary=x'];
  return mail({ headers, text: [...lines, '--x--'].join('\r\n') });
};

test('reads what a message says and who wrote it', async () => {
  const record = await parse(
    mail({
      id: '<A@b>',
      subject: '=?UTF-8?B?5L2g5aW9?= there',
      from: 'Bob <BOB@example.org>',
      to: 'Team: Cy <cy@example.org>, dee@example.org;, nobody',
      date: 'Tue, 03 Mar 2026 12:00:00 +0200',
      text: 'Hello\r\n   Ann,  bye',
      headers: ['In-Reply-To: <p@b> <q@b>', 'References: <o@b> <p@b>', ' <o@b>'],
    }),
  );
  // Cy and dee come out of the group, while `nobody` has no address and is dropped. The nameless
  // dee leaves two spaces in `addresses`, and the second `<o@b>`, on a folded line, is a
  // duplicate.
  expect(record).toMatchObject({
    rfcMessageId: '<A@b>',
    inReplyTo: '<p@b>',
    references: ['<o@b>', '<p@b>'],
    subject: '你好 there',
    from: [{ name: 'Bob', address: 'bob@example.org' }],
    to: [
      { name: 'Cy', address: 'cy@example.org' },
      { name: '', address: 'dee@example.org' },
    ],
    addresses: 'Bob bob@example.org Cy cy@example.org  dee@example.org',
    date: '2026-03-03T10:00:00.000Z',
    htmlBody: '',
    snippet: 'Hello Ann, bye',
    bodyTruncated: false,
  });
  // With no readable date and no arrival time, storedDate takes the present, so only the year can
  // be compared.
  expect((await parse(mail({ date: 'never' }))).date).toMatch(new RegExp(`^${new Date().getUTCFullYear()}-`));
  const bare = await parse(mail({ headers: ['References: a@b c@d'] }));
  expect(bare.references).toEqual(['<a@b>', '<c@d>']);
});

// Prefixes go only from the start, and only if a colon follows, perhaps after spaces. `Re[2]:`
// therefore stays, and so does the `re:` behind `Report:`.
test.each([
  ['Re: Fwd:答复： Hello', 'hello'],
  ['Re[2]: Hello', 're[2]: hello'],
  ['FW : re:Plan ', 'plan'],
  ['Report: re: x', 'report: re: x'],
])('compares "%s" as "%s"', (subject, normalized) => expect(normalizedSubject(subject)).toBe(normalized));

test('keeps attachments in files, but none that is too large', async () => {
  const source = multipart(
    ['Content-Type: text/plain', 'See below.'],
    ['Content-Disposition: attachment; filename="big.txt"', 'x'.repeat(2000)],
    ['Content-Type: image/png', 'Content-ID: <logo>', 'Content-Transfer-Encoding: base64', 'AAEC'],
    ['Content-Disposition: attachment', ''],
  );
  // The 2000 bytes of big.txt exceed this limit: they are counted to the end, but not kept.
  const { attachments, textBody } = await parse(source, { attachmentBytes: 1000 });
  expect(textBody.trim()).toBe('See below.');
  const [big, logo, empty] = attachments;
  expect(big).toMatchObject({
    filename: 'big.txt',
    size: 2000,
    storagePath: null,
    omittedReason: 'MAIL_ATTACHMENT_TOO_LARGE',
  });
  // The Content-ID is enough to make a part inline, and it loses its angle brackets.
  expect(logo).toMatchObject({
    filename: 'attachment',
    contentId: 'logo',
    inline: true,
    size: 3,
    mimeType: 'image/png',
  });
  // No bytes means no checksum, but there is still a file.
  expect(empty).toMatchObject({ size: 0, checksum: null, inline: false });
  expect(readFileSync(join(attachmentsDir, logo!.storagePath!))).toEqual(Buffer.from([0, 1, 2]));
  expect(existsSync(join(attachmentsDir, empty!.storagePath!))).toBe(true);
  // These are the logo and the empty file; the large one has left nothing.
  expect(readdirSync(join(attachmentsDir, 'mail-1'))).toHaveLength(2);
  // The ids come from account, message key, position, filename and content id, so another limit
  // doesn't change them. Exactly 2000 bytes are not too large for a limit of 2000.
  const again = await parse(source, { attachmentBytes: 2000 });
  expect(again.attachments.map(({ id }) => id)).toEqual(attachments.map(({ id }) => id));
  expect(again.attachments[0]!.size).toBe(2000);
});

test('cuts long bodies, and finds words in HTML that has no text beside it', async () => {
  const long = await parse(mail({ text: 'word '.repeat(100) }), { textCharacters: 50 });
  expect([long.textBody.length, long.bodyTruncated]).toEqual([50, true]);
  const html = '<STYLE>p { top: 0 }</STYLE><p>Hi <b>Ann</b></p><script>steal("<p>")</script><style>';
  const page = await parse(mail({ headers: ['Content-Type: text/html'], text: html }), {
    textCharacters: 20,
  });
  // The HTML is longer than 20 characters, so readBody makes no text of it, but the snippet still
  // finds its words.
  expect([page.textBody, page.snippet]).toEqual(['', 'Hi Ann']);
});

test('reads what old programs write without saying how', async () => {
  // 会议纪要 and 合同.doc, as Chinese computers store them.
  const [subject, file] = ['\xbb\xe1\xd2\xe9\xbc\xcd\xd2\xaa', '\xba\xcf\xcd\xac.doc'];
  const source = multipart([`Content-Disposition: attachment; filename="${file}"`, 'x']);
  // In latin1 each `\x` escape becomes exactly one byte; UTF-8 would make two of those above 0x7f.
  const read = (raw: string) =>
    parseMime(Buffer.from(raw, 'latin1'), { attachmentsDir, accountId: 'mail-1', messageKey: 'k' });
  // The raw subject goes in front, and the Subject line that `multipart` brings is taken out, so
  // that only one is left.
  const record = await read(`Subject: ${subject}\r\n${source.replace(/Subject.*\r\n/, '')}`);
  expect([record.subject, record.attachments[0]!.filename]).toEqual(['会议纪要', '合同.doc']);
  expect((await read(mail({ from: 'Jörg Größe <a@b>' }))).from[0]!.name).toBe('Jörg Größe');
});

test('reads texts by their bytes, whatever they claim to be', async () => {
  // The first text claims to be ASCII but has bytes above 0x7f, and the second names no charset
  // and is UTF-8.
  const [text, html] = ['\xb1\xa8\xbc\xdb\xbc\xfb\xb8\xbd\xbc\xfe', '<p>\xe4\xbd\xa0\xe5\xa5\xbd</p>'];
  const source = multipart(
    ['Content-Type: text/plain; charset=us-ascii', text],
    ['Content-Type: text/html', html],
  );
  const read = (raw: string) =>
    parseMime(Buffer.from(raw, 'latin1'), { attachmentsDir, accountId: 'mail-1', messageKey: 'k' });
  expect(await read(source)).toMatchObject({
    textBody: expect.stringContaining('报价见附件'),
    htmlBody: expect.stringContaining('你好'),
  });
  // TextDecoder doesn't know cp437, so that text needs the parser's own decoder. The same decoder
  // takes `x-none` for UTF-8 and yields replacement characters, after which TextReader goes by the
  // bytes.
  const known = {
    'windows-1251': '\xcf\xf0\xe8',
    'x-none': '\xb1\xa8\xbc\xdb',
    cp437: 'f\x81r',
    utf8: '\xe4\xbd\xa0',
  };
  const bodies = Object.entries(known).map(async ([charset, text]) => {
    const headers = [`Content-Type: text/plain; charset=${charset}; format=flowed`];
    return (await read(mail({ headers, text }))).textBody.trim();
  });
  expect(await Promise.all(bodies)).toEqual(['При', '报价', 'für', '你']);
});

test('a mail without a date that can be true has that of its arrival', async () => {
  const receivedAt = '2025-05-01T08:00:00.000Z';
  const dateOf = async (source: string) =>
    (await parseMime(Buffer.from(source), { attachmentsDir, accountId: 'a', messageKey: 'k', receivedAt }))
      .date;
  // The written date wins although it lies after the arrival, since storedDate compares it with
  // the clock alone.
  expect(await dateOf(mail({ date: 'Tue, 03 Mar 2026 12:00:00 +0200' }))).toBe('2026-03-03T10:00:00.000Z');
  for (const date of ['never', '', 'Tue, 03 Mar 2099 12:00:00 +0200'])
    expect(await dateOf(mail({ date }))).toBe(receivedAt);
  // Without the line, writtenDate finds no `date` key and returns an empty string, which is no
  // valid date.
  expect(await dateOf(mail().replace(/^Date:.*\r\n/m, ''))).toBe(receivedAt);
});

test('mails and invitations without a name can be opened', async () => {
  // Neither part names a file, so nameFor chooses the ending by the content type.
  const { attachments } = await parse(
    multipart(
      ['Content-Type: message/rfc822', 'Content-Disposition: attachment', mail()],
      ['Content-Type: text/calendar; method=REQUEST', 'BEGIN:VCALENDAR'],
    ),
  );
  expect(attachments.map(({ filename }) => filename)).toEqual(['attachment.eml', 'attachment.ics']);
});

test('the beginning of a message is what it says, without the addresses of its pictures and links', async () => {
  const text = '<img src="https://a.example/b.png"><a href="https://a.example">Offers</a> for you';
  const html = await parse(mail({ headers: ['Content-Type: text/html'], text }));
  expect(html.snippet).toBe('Offers for you');
  // The reference to a picture goes, while `[1]` belongs to the text and stays.
  expect((await parse(mail({ text: '[cid:image001.png@01D9] Hi [1]' }))).snippet).toBe('Hi [1]');
});

test('HTML with files beside it is found by its words, too', async () => {
  const record = await parse(
    multipart(
      ['Content-Type: text/html; charset=utf-8', '<p>Hello <b>Ann</b></p><p>你好</p>'],
      ['Content-Disposition: attachment; filename=a.txt', 'a'],
    ),
  );
  expect(record.textBody).toBe('Hello Ann\n\n你好');
});

const MEGABYTE = 1_000_000;
/**
 * Functions build the sources, so that each of them takes up memory only when its own test runs.
 */
const HOSTILE: Record<string, () => string> = {
  'a header of @': () => mail({ headers: [`References: ${'@'.repeat(MEGABYTE)}`] }),
  'a header of <': () => mail({ headers: [`In-Reply-To: ${'<a@'.repeat(MEGABYTE / 3)}`] }),
  'too many people': () => mail({ to: 'a@b,'.repeat(MEGABYTE / 20) }),
  'a subject of prefixes': () => mail({ subject: 're: '.repeat(MEGABYTE / 4) }),
  'HTML of <': () => mail({ headers: ['Content-Type: text/html'], text: '<'.repeat(3 * MEGABYTE) }),
  'HTML of open styles': () =>
    mail({ headers: ['Content-Type: text/html'], text: '<style>'.repeat(MEGABYTE) }),
  'deep HTML': () => mail({ headers: ['Content-Type: text/html'], text: '<b>'.repeat(MEGABYTE) }),
  'much text to escape': () => mail({ text: '<'.repeat(10 * MEGABYTE) }),
  'an unknown charset': () => mail({ headers: ['Content-Type: text/plain; charset=x-none'], text: 'ÿ' }),
  'a broken end': () =>
    multipart(['Content-Transfer-Encoding: base64', 'Content-Type: a/b', 'AAE']).slice(0, -12),
};

test.each(Object.keys(HOSTILE))('reads %s in bounded time', { timeout: 60_000 }, async name => {
  const record = await parse(HOSTILE[name]!());
  // The case with too many people names 50,000, of whom `addresses` keeps 1000.
  expect(record.to.length).toBeLessThanOrEqual(1000);
  expect(record.rfcMessageId).toBeTruthy();
});

test('says which mails can’t be read at all, and blames no mail for a full disk', async () => {
  const part: [string, string] = ['Content-Disposition: attachment', 'x'];
  // This is one part more than the 1000 child nodes that createParser allows.
  await expect(parse(multipart(...Array(1001).fill(part)))).rejects.toThrow(UnreadableMail);
  const long: [string, string] = ['Content-Disposition: attachment', 'line\r\n'.repeat(100_000)];
  // The header of the second part, 2 MB long, exceeds the maxHeadSize of 1 MiB after an attachment
  // has already begun, so there is something to clean up.
  const broken = multipart(long, [`X-Long: ${'x'.repeat(2 * MEGABYTE)}`, 'x']);
  await expect(parse(broken)).rejects.toThrow(UnreadableMail);
  expect(readdirSync(join(attachmentsDir, 'mail-1'))).toEqual([]);
  rmSync(attachmentsDir, { recursive: true });
  // No folder can be made below /proc, which stands in for a disk that fails.
  const options = { attachmentsDir: '/proc/none', accountId: 'mail-1', messageKey: 'k' };
  // The caught error becomes the value, so that both its code and its class can be checked.
  // parseMime passes it on unchanged because it isn't the parser's own refusal.
  const failure = await parseMime(Buffer.from(multipart(part)), options).catch(error => error);
  expect(failure).toMatchObject({ code: 'ENOENT' });
  expect(failure).not.toBeInstanceOf(UnreadableMail);
  // afterEach removes the folder without `force` and would throw if there were none.
  attachmentsDir = mkdtempSync(join(tmpdir(), 'mail-parse-'));
});
