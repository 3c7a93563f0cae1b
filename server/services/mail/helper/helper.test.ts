import { afterAll, beforeAll, expect, test } from 'vitest';
import { mail } from '../../../../testing/imap/index.ts';
import { openMailBase } from '../../../../testing/mail.ts';
import { UnreadableMail } from '../mime/parse.ts';
import { createMailHelper, type MailHelper } from './index.ts';

let base: ReturnType<typeof openMailBase>;
let helper: MailHelper;

beforeAll(() => {
  base = openMailBase();
  helper = createMailHelper(base.store.file, { parseTimeoutMs: 4000 });
});
afterAll(async () => {
  await helper.end();
  await base.close();
});

test('a mail that never ends spoils no other', { timeout: 60_000 }, async () => {
  const parse = (source: string) =>
    helper.parse(Buffer.from(source), {
      attachmentsDir: base.store.attachmentsDir,
      accountId: 'mail-1',
      messageKey: 'k',
    });
  await parse(mail());
  // Each part names so many people that the parser needs a second for it.
  const part = `--x\r\nTo: ${'a@b,'.repeat(200_000)}\r\n\r\n`;
  const endless = mail({ headers: ['Content-Type: multipart/mixed; boundary=x'], text: part.repeat(40) });
  const answers = await Promise.allSettled([parse(endless), parse(mail({ subject: 'Fine' })), parse('')]);
  expect(answers).toMatchObject([
    { reason: expect.any(UnreadableMail) },
    { value: { subject: 'Fine' } },
    { value: { subject: '', rfcMessageId: null } },
  ]);
});
