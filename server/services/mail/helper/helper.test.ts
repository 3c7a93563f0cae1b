import { Worker } from 'node:worker_threads';
import { expect, test } from 'vitest';
import { UnreadableMail } from '../mime/parse.ts';
import { createMailHelper } from './index.ts';

/** A thread that ends when it is to read a hostile mail, and never gets to the end of another one. */
const FRAGILE = `require('node:worker_threads').parentPort.on('message', function ({ id, args: [source] }) {
  const subject = Buffer.from(source).toString();
  if (subject === 'hostile') process.exit(1);
  if (subject !== 'endless') this.postMessage({ id, result: { subject } });
})`;

test('a mail that ends the thread spoils no other', async () => {
  const helper = createMailHelper('', () => new Worker(FRAGILE, { eval: true }));
  const options = { attachmentsDir: '', accountId: '', messageKey: '' };
  const subjects = ['first', 'hostile', 'second'];
  const answers = subjects.map(subject => helper.parse(Buffer.from(subject), options));
  expect(await Promise.allSettled(answers)).toMatchObject([
    { value: { subject: 'first' } },
    { reason: expect.any(UnreadableMail) },
    { value: { subject: 'second' } },
  ]);
  // When mail closes, nobody is to blame.
  const last = helper.parse(Buffer.from('endless'), options).catch(error => error);
  await new Promise(setImmediate);
  await helper.end();
  expect(await last).toMatchObject({ code: 'HELPER_ENDED' });
});
