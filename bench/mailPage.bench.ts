/*
 * Measures how long a mail takes from the key press on its row until its text can be read, in a
 * mailbox of 20,000 mails and for one thread of 1,000. The mails are put into a test IMAP server
 * and synced into the backend before the page opens its mail view. For each mail, open first times
 * the plain request for its thread and then the same in the page, so both figures belong to the
 * same mail.
 */
import { openWorkbench } from '../testing/browser.ts';
import { mail, startImapServer } from '../testing/imap/index.ts';
import { median, report } from './measure.ts';

const MAILS = 20_000;
const THREAD = 1000;
const OPENED = 9;

await using imap = await startImapServer();
const inbox = imap.folder('INBOX');
/**
 * One minute apart, so a higher number is a newer mail: 0 is midnight of 1 January and 19,999 is
 * 21:19 on 14 January. The first 1,000, which form the thread, are thus the oldest.
 */
const day = (at: number) => new Date(Date.UTC(2026, 0, 1) + at * 60_000).toUTCString();
const subjectOf = (at: number) => (at < THREAD ? 'Nightly report' : `Letter ${at}`);
/** Mails are of one thread when they refer to the same one. */
const headers = ['References: <nightly@example.com>'];
for (let at = 0; at < MAILS; at++) {
  const letter = { subject: subjectOf(at), date: day(at), text: `Text of letter ${at}` };
  inbox.add(mail(at < THREAD ? { ...letter, headers } : letter), ['\\Seen']);
}
await using workbench = await openWorkbench();
const { page, backend } = workbench;
const login = { email: 'ann@example.com', password: 'secret', provider: 'custom', imapSecurity: 'none' };
const servers = { imapHost: '127.0.0.1', imapPort: imap.port, smtpHost: '127.0.0.1', smtpPort: 1 };
const { account } = await backend.json('/api/mail/accounts', { body: { ...login, ...servers } });
await backend.json(`/api/mail/accounts/${account.id}/sync`, { body: {} });

await page.getByRole('button', { name: 'Mail', exact: true }).press('Enter');
const opened: Awaited<ReturnType<typeof open>>[] = [];
// The nine newest mails, 19,991 to 19,999, one after the other so that they don't slow each other
// down.
for (let at = MAILS - OPENED; at < MAILS; at++) opened.push(await open(at));
report(
  `from a click to a readable mail among ${MAILS}, beside reading it`,
  median(opened.map(({ shown }) => shown)),
  median(opened.map(({ read }) => read)),
  'ms',
);
/**
 * The thread is older than all the single letters, so the search brings its row into the list.
 */
const search = page.getByLabel('Search mail');
await search.fill('Nightly');
await search.press('Enter');
/**
 * The number of the thread's newest mail, whose text the page has to show before the clock stops.
 */
const thread = await open(THREAD - 1);
report(`the same for a thread of ${THREAD} mails`, thread.shown, thread.read, 'ms');
process.exit();

async function open(at: number): Promise<{ shown: number; read: number }> {
  const subject = subjectOf(at);
  const { items } = await backend.json(
    `/api/mail/threads?query=${encodeURIComponent(`subject:"${subject}"`)}`,
  );
  const askedAt = performance.now();
  await backend.json(`/api/mail/threads/${items[0].id}`);
  const read = performance.now() - askedAt;
  const row = page.locator('.mail-row', { hasText: subject });
  // Waiting for the row comes before the clock starts, so drawing the list isn't counted.
  await row.waitFor();
  const clickedAt = performance.now();
  await row.press('Enter');
  // Compares the whole text, number included, so a letter left over from the previous round
  // doesn't end the wait. The optional steps cover the moments when the frame or its body isn't
  // there yet.
  await page.waitForFunction(
    `document.querySelector('iframe')?.contentDocument.body?.innerText.trim() === 'Text of letter ${at}'`,
  );
  const shown = performance.now() - clickedAt;
  return { shown, read };
}
