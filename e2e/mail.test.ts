/*
 * Takes the mail screen from adding a mailbox through reading, answering and drafting to sending,
 * against IMAP and SMTP servers that the tests start themselves. Incoming mail is put straight
 * into the IMAP folders, and what goes out is read from the list the SMTP server keeps. The tests
 * also make these servers refuse, fall silent or drop the connection at a chosen moment, and check
 * what the user is told and what becomes of the text. Drafts live in the page and in the backend,
 * so both are looked at, and either may change first.
 */
import { readFile } from 'node:fs/promises';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { waitUntil } from '../testing/backend.ts';
import { openScreen, openWorkbench } from '../testing/browser.ts';
import { say, withModel } from '../testing/chat.ts';
import { type ImapServer, mail, startImapServer } from '../testing/imap/index.ts';
import { startModelServer } from '../testing/modelServer.ts';
import { startSmtpServer, type TestSmtpServer } from '../testing/smtpServer.ts';

/**
 * Where several buttons share a name, the last one in the document is taken. For a regular
 * expression Playwright ignores exact, so a pattern needs its own anchors.
 */
const press = (page: Page, name: string | RegExp) =>
  page.getByRole('button', { name, exact: true }).last().press('Enter');
/** One mail of the list; its name says who has written it, and whether it is new. */
const row = (page: Page, name: string | RegExp) =>
  page.locator('.mail-row').and(page.getByRole('button', { name }));

/** As the settings would; the first test enters it by hand. */
function account(imap: ImapServer, smtp: TestSmtpServer) {
  const servers = { imapHost: '127.0.0.1', imapPort: imap.port, smtpHost: '127.0.0.1', smtpPort: smtp.port };
  const login = { email: 'ann@example.com', password: 'secret', provider: 'custom' };
  // The servers of the tests are spoken to without encryption, so it is switched off for both.
  return { ...login, ...servers, imapSecurity: 'none', smtpTls: false };
}

/** A text and a picture that belongs to it, a picture from elsewhere, and a file. */
const letter = () =>
  mail({
    id: '<letter@example.org>',
    subject: 'Re: Order',
    from: '=?utf-8?B?5p6X5oKm?= <yue@example.org>',
    date: new Date().toUTCString(),
    headers: ['In-Reply-To: <order@example.org>', 'Content-Type: multipart/mixed; boundary=x'],
    text: [
      '--x\r\nContent-Type: text/html; charset=utf-8\r\n',
      '<div style="height:100vh"><h3>Swatches 样品</h3><img src="cid:green"><img src="https://track.example/a.png">',
      '<p style="width:600px">Laid out for a wide page</p>',
      '<a href="https://shop.example/colours">All colours</a><script>parent.document.title = "taken"</script></div>',
      '--x\r\nContent-Type: image/png\r\nContent-ID: <green>\r\nContent-Disposition: inline\r\n',
      'not really',
      '--x\r\nContent-Type: text/plain\r\nContent-Disposition: attachment; filename="a:b.txt"\r\n',
      'Twelve metres',
      '--x--',
    ].join('\r\n'),
  });

test('a user adds a mailbox, reads and finds mail in it, and answers with a file', {
  timeout: 120_000,
}, async () => {
  await using imap = await startImapServer();
  await using smtp = await startSmtpServer();
  const inbox = imap.folder('INBOX');
  // Forty mails that were read before make the list longer than the screen without adding to the
  // number of unread ones.
  for (let at = 0; at < 40; at++) inbox.add(mail({ subject: `Report ${at}` }), ['\\Seen']);
  inbox.add(mail({ subject: '发票 1024', from: 'Desk <desk@example.org>' }));
  inbox.add(mail({ id: '<order@example.org>', subject: 'Order', text: 'Can you send some?' }));
  // The letter answers the order above, so the two make one thread. With the mail from Desk, three
  // mails are unread at this point.
  inbox.add(letter());
  await using workbench = await openWorkbench();
  const { backend, page } = workbench;
  const enter = (label: string, text: string | number) =>
    page.getByLabel(label, { exact: true }).fill(String(text));

  // Without an account there is no way into the mail screen, which is why the account is added
  // through the settings.
  expect(await page.getByRole('button', { name: /^Mail/ }).count()).toBe(0);
  await press(page, 'System');
  await press(page, 'Mail Settings');
  await page.getByLabel('Provider').selectOption('Custom IMAP/SMTP');
  await enter('Email address', 'ann@example.com');
  await enter('Password or app password', 'wrong');
  // The names become part of the labels, such as "IMAP server" and "SMTP port", so one loop fills
  // in four fields.
  for (const [name, { port }] of Object.entries({ IMAP: imap, SMTP: smtp })) {
    await enter(`${name} server`, '127.0.0.1');
    await enter(`${name} port`, port);
  }
  await page.getByLabel('IMAP security').selectOption('No encryption');
  await page.getByLabel('SMTP TLS').uncheck();
  await press(page, 'Test connection');
  await page.getByText('IMAP: the login was refused').waitFor();
  // The label has changed, as there is now a password that a blank field would keep. It is matched
  // exactly, so the former label would find nothing.
  await enter('Password or app password (leave blank to keep)', 'secret');
  await press(page, 'Test connection');
  await page.getByText('verification succeeded').waitFor();

  // The button bears the number of unread mails; the digit in the pattern also tells it from "Mail
  // Settings".
  await press(page, /^Mail \d/);
  // The row stands for the whole thread: it names the writer of the newest mail and shows the
  // subject without its "Re:".
  await row(page, 'Unread 林悦: Order').press('Enter');
  const body = page.frameLocator('iframe');
  await body.getByText('Swatches 样品').waitFor();
  // Its own picture comes later, and then the mail is drawn anew.
  await body.locator('img[src^="blob:"]').waitFor({ state: 'attached' });
  // The letter has a paragraph 600 pixels wide. Its right edge is compared with the width of the
  // frame, as a wide mail has to be made to fit.
  const end = () =>
    body.getByText('Laid out for a wide page').evaluate(text => text.getBoundingClientRect().right);
  const width = () => page.locator('iframe').evaluate(frame => frame.offsetWidth);
  await waitUntil(async () => (await end()) <= (await width()));
  const height = () => page.locator('iframe').evaluate(frame => frame.offsetHeight);
  // The letter asks for 100vh, which inside the frame is the height of the frame itself. A frame
  // that follows its content could therefore grow on and on, so the height is noted here and
  // compared once more after the link and the download.
  const settled = await height();
  await page.getByText('Remote images and tracking resources are blocked.').waitFor();
  // The picture that came with the mail has a blob address, of which five characters are kept. The
  // remote one must have an empty source, so that its alternative text is taken instead.
  expect(
    await body.locator('img').evaluateAll(images => images.map(({ src, alt }) => src.slice(0, 5) || alt)),
  ).toEqual(['blob:', '[remote image]']);
  // The route is set on the context, since the link opens in a new page that a route of this page
  // wouldn't cover.
  await page.context().route('https://shop.example/*', route => route.fulfill({ body: 'Colours' }));
  const opened = page.waitForEvent('popup');
  await body.getByText('All colours').click();
  await (await opened).waitForURL('https://shop.example/colours');
  const saved = page.waitForEvent('download');
  await press(page, 'Download');
  const file = await saved;
  // The letter names the file a:b.txt. Windows doesn't allow a colon in a file name, and an
  // underscore takes its place.
  expect([file.suggestedFilename(), await readFile(await file.path(), 'utf8')]).toEqual([
    'a_b.txt',
    'Twelve metres',
  ]);
  // The script in the letter would have set the title to "taken" if it had run.
  expect([await height(), await page.title()]).toEqual([settled, 'Vantrel']);

  const search = page.getByLabel('Search mail');
  await search.fill('发票');
  await search.press('Enter');
  await row(page, 'Unread Desk: 发票 1024').waitFor();
  expect(await page.locator('.mail-row').count()).toBe(1);
  await search.fill('metres nowhere');
  await search.press('Enter');
  await press(page, 'Clear search and filters');

  // New mail arrives while the user is further down.
  const list = page.locator('.virtual');
  // Ten rows show that the full list is back after the search, before it is scrolled.
  await page.locator('.mail-row').nth(9).waitFor();
  await list.evaluate(box => box.scrollTo(0, 1500));
  // The list is scrolled to by pixels, so the row is found by its position in the whole list and
  // then remembered by its name, which stays the same when new mail shifts the positions.
  await page.locator('[aria-posinset="20"]').waitFor();
  const name = await page.locator('[aria-posinset="20"] [aria-label]').getAttribute('aria-label');
  const seen = page.getByRole('button', { name: name!, exact: true });
  const { y } = (await seen.boundingBox())!;
  inbox.add(mail({ subject: 'Brand new', date: new Date().toUTCString() }));
  // Opening the thread has marked the letter and the order as read, which left the mail from Desk.
  // The new one makes 2.
  await page.getByRole('button', { name: /^Mail 2/ }).waitFor();
  await waitUntil(async () => (await list.evaluate(box => box.scrollTop)) > 1500);
  // The list has grown above this row. It stays at the same height on the screen only if scrollTop
  // grows by as much.
  expect((await seen.boundingBox())!.y).toBe(y);

  await press(page, 'Reply all');
  const text = page.getByRole('textbox', { name: 'Write your message' });
  await text.and(page.locator(':focus')).waitFor();
  await page.keyboard.type('Twenty, please');
  await press(page, 'Cc/Bcc');
  // The full-width semicolon has to end an address just as a plain one does. What follows it is no
  // address, and must hold the mail back until it is removed.
  await page.getByLabel('Cc', { exact: true }).pressSequentially('陈嘉 <jia@example.org>；nobody');
  await page.locator('input[type=file]').setInputFiles({
    name: '订单.txt',
    mimeType: 'text/plain',
    buffer: Buffer.from('20 m'),
  });
  await page.getByLabel('Remove 订单.txt').waitFor();
  await press(page, 'Send');
  await page.getByText('Not a valid address: nobody').waitFor();
  await press(page, 'Remove nobody');
  await press(page, 'Send');
  await page.getByText('The SMTP server accepted the message.').waitFor();
  const [sent] = smtp.mails;
  // One recipient comes from the letter being answered and the other from Cc; both have to be told
  // to the SMTP server. They are sorted, as their order doesn't matter.
  expect(sent?.to.sort()).toEqual(['jia@example.org', 'yue@example.org']);
  expect(sent?.source).toMatch(/In-Reply-To: <letter@example\.org>/);
  expect(sent?.source).toMatch(/Twenty, please/);
  // The letter was HTML, and the answer has to quote it as plain text too, with the usual mark in
  // front of the line.
  expect(sent?.source).toMatch(/> Swatches/);
  await press(page, 'Sync all');
  // Index 2 is the third message: the order, the letter and now the answer, which has joined the
  // thread.
  await page.locator('.message').nth(2).waitFor();

  // A mail that leaves the list under the keyboard gives way to the next one.
  await press(page, 'Unread');
  // Opening the mail marks it as read, so it drops out of the list of unread ones while it stays
  // open beside it.
  await row(page, 'Unread Bob: Brand new').press('Enter');
  await row(page, 'Unread Desk: 发票 1024').and(page.locator(':focus')).waitFor();
  await press(page, 'Delete');
  await page.getByText('Select a message').waitFor();
  // The open mail was deleted, not the row that had the focus. That row must still be there, and
  // get the focus back from the button.
  await row(page, 'Unread Desk: 发票 1024').and(page.locator(':focus')).waitFor();

  const { accounts } = await backend.json('/api/mail/accounts');
  await backend.json('/api/mail/drafts', { body: { accountId: accounts[0].id, subject: 'Half a letter' } });
  await press(page, 'System');
  await press(page, 'Account management');
  await press(page, 'Remove local account');
  // Mails can be fetched again from the server, but this draft exists nowhere else, so the user
  // has to hear of it before the account goes.
  await page.getByText('1 unsent draft is on this computer alone').waitFor();
  await press(page, 'Delete');
  await expect.poll(async () => (await backend.json('/api/mail/accounts')).accounts).toEqual([]);
});

test('each mail of a thread can be answered, also while the server is away', {
  timeout: 120_000,
}, async () => {
  await using imap = await startImapServer();
  await using smtp = await startSmtpServer();
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const offer = ['--x\r\nContent-Type: text/html\r\n', '<table><tr><td>3.42</td></tr></table>'];
  // The PDF has a Content-ID although the text doesn't refer to it. It still has to be listed as a
  // file, or nobody would learn of it.
  const terms = [
    '--x\r\nContent-Type: application/pdf; name=terms.pdf\r\nContent-ID: <terms>\r\n',
    'x\r\n--x--',
  ];
  const about = { id: '<offer@example.org>', subject: 'Offer', from: 'Marta <marta@example.org>' };
  const headers = ['Content-Type: multipart/mixed; boundary=x'];
  imap.folder('INBOX').add(mail({ ...about, headers, text: [...offer, ...terms].join('\r\n') }), ['\\Seen']);
  const answer = {
    subject: 'Re: Offer',
    from: 'Oskar <oskar@example.org>',
    date: 'Tue, 03 Mar 2026 10:00:00 +0000',
    text: 'See https://example.org/colours.',
  };
  imap.folder('INBOX').add(mail({ ...answer, headers: ['In-Reply-To: <offer@example.org>'] }), ['\\Seen']);
  await backend.json('/api/mail/accounts', { body: account(imap, smtp) });
  await openScreen(page, 'Mail');

  await row(page, /: Offer/).press('Enter');
  const links = page.frameLocator('iframe').getByRole('link', { name: 'https://example.org/colours' });
  await links.waitFor();
  // all() takes what is there at once, without waiting, so the link above has to be seen first.
  const [first] = await page.locator('.message').all();
  await first!.getByRole('button', { name: /^M/ }).click();
  await first!.getByText('terms.pdf').waitFor();
  // The reply is asked for on the older mail, so it must go to the writer of that one and not to
  // whoever wrote last.
  await first!.getByTitle('Reply', { exact: true }).click();
  await page.getByText('marta@example.org').waitFor();
  await page.getByText(/Marta wrote:/).waitFor();
  // It takes the keyboard a moment after it is there.
  await page.locator('.compose [contenteditable]:focus').waitFor();
  await press(page, 'Close');
  await page.locator('.compose').waitFor({ state: 'detached' });
  // A reply that was opened and closed without a word leaves no draft behind.
  expect((await backend.json('/api/mail/drafts')).drafts).toEqual([]);

  await first!.getByTitle('Forward').click();
  await page.getByRole('region', { name: 'Forwarded message' }).waitFor();
  await page.getByLabel('To', { exact: true }).fill('bob@example.org,');
  await page.getByRole('textbox', { name: 'Write your message' }).pressSequentially('For you');
  await press(page, 'Send');
  await page.getByText('The SMTP server accepted the message.').waitFor();
  // The order counts: the user's text, then the head of the forwarded mail, then its table, still
  // as HTML.
  expect(smtp.mails[0]!.source).toMatch(/<p>For you<\/p>[\s\S]*From: Marta[\s\S]*<table>/);
  await press(page, /^Show or hide folders/);
  await press(page, 'Sent');
  await row(page, 'bob@example.org: Offer').press('Enter');

  // Logins fail from here until recover() is called, so the star can't reach the server at first
  // and has to be kept for later.
  imap.fail(/^LOGIN/, 'lost before', { always: true });
  await page.getByTitle('Star').first().click();
  const note = page.getByText('This is done as soon as the mail server can be reached.');
  await note.waitFor();
  imap.recover();
  await press(page, 'Sync now');
  await note.waitFor({ state: 'detached' });
  // One star is meant for the whole thread, so both mails of the inbox must bear the flag.
  const isStarred = () => imap.folder('INBOX').mails.every(({ flags }) => flags.has('\\Flagged'));
  await expect.poll(isStarred).toBe(true);
});

test('an agent’s answer shows what it answers, and a mail that can’t leave says why', {
  timeout: 120_000,
}, async () => {
  await using imap = await startImapServer();
  await using smtp = await startSmtpServer();
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model));
  const { page, backend } = workbench;
  const order = {
    subject: 'Order',
    from: 'Marta <marta@example.org>',
    text: 'Twelve metres of the green one?',
  };
  imap.folder('INBOX').add(mail({ id: '<order@example.org>', ...order }), ['\\Seen']);
  await backend.json('/api/mail/accounts', { body: { ...account(imap, smtp), agentRead: true } });
  const threads = async () => (await backend.json('/api/mail/threads')).items;
  // The account is stored before its mail has been fetched, so the thread may take a moment to
  // appear.
  await waitUntil(async () => (await threads()).length === 1);
  const { thread } = await backend.json(`/api/mail/threads/${(await threads())[0].id}`);
  // The tool takes its arguments in snake case, unlike the backend's answer.
  const [{ accountId: account_id, id: message_id }] = thread.messages;
  const draft = { account_id, message_id, mode: 'reply', text: 'Yes, on Monday.' };
  // The model's first turn calls the tool that writes the draft, and its second one ends the
  // conversation with a text.
  model.answer([{ toolCall: { name: 'mail_create_draft', arguments: draft } }], 'It is drafted.');
  await say(backend, 'agent-001', 'Answer the order by mail');

  await openScreen(page, 'Mail');
  await press(page, /^Drafts/);
  await row(page, /Re: Order/).press('Enter');
  await page.getByRole('textbox').getByText('Yes, on Monday.').waitFor();
  const answered = page.getByRole('region', { name: 'The message that this answers' });
  await answered.getByText('Marta').waitFor();
  await answered.frameLocator('iframe').getByText('Twelve metres').waitFor();
  await press(page, 'Send');
  const accepted = page.getByText('The SMTP server accepted the message.');
  await accepted.waitFor();
  // The order is shown to the user beside the draft, but the agent's text goes out without a
  // quotation of it.
  expect(smtp.mails[0]!.source).not.toContain('Twelve');

  await press(page, 'Compose');
  // The message about the first mail has to be gone, so that it can't be taken for the outcome of
  // the second.
  await accepted.waitFor({ state: 'detached' });
  await page.getByLabel('To', { exact: true }).fill('bob@example.org,');
  // The connection is lost at the login, before the mail was handed over. It is therefore certain
  // that nothing was sent, and the user can be told so plainly.
  smtp.lose('login');
  await press(page, 'Send');
  await page.getByText('The message has not been sent: the mail server can’t be reached.').waitFor();
});

test('nothing that was written is lost, and an uncertain mail is followed to its end', {
  timeout: 120_000,
}, async () => {
  await using imap = await startImapServer();
  await using smtp = await startSmtpServer();
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  await backend.json('/api/mail/accounts', { body: account(imap, smtp) });
  const subject = page.getByLabel('Subject');
  const drafts = async () => (await backend.json('/api/mail/drafts')).drafts;
  const write = async (to: string, about: string) => {
    await press(page, 'Compose');
    await page.getByLabel('To', { exact: true }).fill(to);
    await subject.fill(about);
  };

  await openScreen(page, 'Mail');
  await write('bob@example.org', 'Offline');
  // This cuts off the page, while the backend goes on running.
  await page.context().setOffline(true);
  await page.getByText('Offline: cached mail').waitFor();
  await subject.fill('Written offline');
  await press(page, 'Save draft');
  // The list behind the composer may have failed as well.
  const failure = page.locator('footer').getByRole('alert');
  await failure.waitFor();
  await page.context().setOffline(false);
  // Nobody presses "Save draft" again: the page has to save by itself once the connection is back.
  await waitUntil(async () => (await drafts())[0]?.subject === 'Written offline');
  await failure.waitFor({ state: 'detached' });

  // The page is closed before anything is saved.
  const saves = '**/api/mail/drafts/*';
  // With the saves cut off, the new subject can come back after the reload only from what the page
  // has kept in the browser.
  await page.route(saves, route => route.abort());
  await subject.fill('Closed at once');
  await page.reload();
  await page.unroute(saves);
  await openScreen(page, 'Mail');
  await waitUntil(async () => (await drafts())[0].subject === 'Closed at once');
  expect(await subject.inputValue()).toBe('Closed at once');

  // Others change the draft, and the user sees it; then they delete it while the user goes on.
  const path = `/api/mail/drafts/${(await drafts())[0].id}`;
  await backend.json(path, { method: 'PATCH', body: { subject: 'Changed', text: 'By an agent' } });
  await page.getByRole('textbox').getByText('By an agent').waitFor();
  // What others change takes the place of what the user sees, as nothing unsaved stands against it
  // here.
  expect(await subject.inputValue()).toBe('Changed');
  await backend.request(path, { method: 'DELETE' });
  await subject.fill('Still here');
  await press(page, 'Send');
  await page.getByRole('status').getByText('This draft was sent or deleted meanwhile.').waitFor();
  // Sending has stopped, and the text has gone into a new draft in place of the deleted one.
  expect([smtp.mails.length, (await drafts())[0].subject]).toEqual([0, 'Still here']);

  // The server takes the mail, but its answer gets lost. From outside this can't be told from a
  // mail that never arrived, hence the state "uncertain".
  smtp.lose('answer');
  await press(page, 'Send');
  await waitUntil(
    async () => (await backend.json('/api/mail/outbox')).outbox[0]?.status === 'uncertain',
    15_000,
  );
  await failure.waitFor();
  await press(page, 'Close');
  await press(page, 'Send activity');
  const dialog = page.getByRole('dialog', { name: 'Send activity' });
  await dialog.getByText('Needs reconciliation').waitFor();
  await press(page, 'Check Sent folder');
  await dialog.getByText('There is no copy in the Sent folder.').waitFor();
  // A missing copy in the Sent folder proves nothing, so the user has to decide before the mail
  // can be sent once more; otherwise the recipient might get it twice.
  await press(page, 'Resolve manually');
  await press(page, 'Verified as not sent');
  await press(page, 'Confirm');
  await press(page, 'Retry sending');
  await dialog.getByText('Sent', { exact: true }).waitFor();
  // The server had in fact taken the first mail, so with the retry it holds two.
  expect(smtp.mails).toHaveLength(2);
  await press(page, 'Close');

  // The only account is deleted while somebody writes, and another one is added.
  await write('bob@example.org', 'Written between accounts');
  const [{ id }] = (await backend.json('/api/mail/accounts')).accounts;
  await backend.request(`/api/mail/accounts/${id}`, { method: 'DELETE' });
  // Without an account the mail screen goes away under the user, while the text in the composer
  // has to outlast it.
  await page.getByRole('heading', { name: 'Chat' }).waitFor();
  await backend.json('/api/mail/accounts', { body: { ...account(imap, smtp), email: 'new@example.com' } });
  // Also while it is being saved, it can be sent.
  const isPressed = Promise.withResolvers<void>();
  // Saving is held until Send has been pressed, so that the two are sure to overlap.
  await page.route(/\/api\/mail\/drafts/, async route => {
    await isPressed.promise;
    await route.continue();
  });
  await openScreen(page, 'Mail');
  await page.getByLabel('Subject').pressSequentially('.');
  await page.getByRole('button', { name: 'Saving…' }).waitFor();
  await press(page, 'Send');
  isPressed.resolve();
  await page.getByText('The SMTP server accepted the message.').waitFor();
  // The text was begun under the deleted account and must leave from the new one.
  expect(smtp.mails.at(-1)).toMatchObject({ from: 'new@example.com', to: ['bob@example.org'] });
});

test('what is written in a mail that is on its way goes out with the next one', {
  timeout: 120_000,
}, async () => {
  await using imap = await startImapServer();
  await using smtp = await startSmtpServer();
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  await backend.json('/api/mail/accounts', { body: account(imap, smtp) });
  await openScreen(page, 'Mail');
  await press(page, 'Compose');
  await page.getByLabel('To', { exact: true }).fill('bob@example.org,');
  await page.getByLabel('Subject').fill('Price');
  const letter = page.getByRole('textbox', { name: 'Write your message' });
  await letter.pressSequentially('It is 400.');
  // The server takes the mail but holds its answer back until speak is called, which keeps the
  // mail on its way for as long as the test needs.
  const speak = smtp.fallSilent();
  await press(page, 'Send');
  // The mail has arrived there, yet the backend hasn't heard so. What is typed from now on can't
  // be part of it.
  await waitUntil(() => smtp.mails.length === 1);
  await press(page, 'Close');

  await press(page, /^Drafts/);
  const sending = row(page, /Price/);
  await sending.getByText('Sending').waitFor();
  await sending.press('Enter');
  await page.locator('.compose header').getByText('Sending').waitFor();
  await page.locator('.compose [contenteditable]:focus').waitFor();
  // The cursor has to stand behind the existing text, or the addition would end up in front of it.
  await page.keyboard.press('End');
  await page.keyboard.type(' Sorry, 500.');
  await press(page, 'Send');
  // A second press must not send the same draft twice while the first attempt is still open.
  await page.getByRole('alert').getByText('This message is being sent.').waitFor();
  speak();
  await page.getByRole('status').getByText('Your text is kept as a new draft').waitFor();
  await press(page, 'Send');
  await page.getByText('The SMTP server accepted the message.').waitFor();
  // The optional group shows whether the addition is in a mail. The first must be without it, and
  // the second must hold the old text and the new.
  expect(smtp.mails.map(({ source }) => /It is 400\.( Sorry, 500\.)?/.exec(source)?.[0])).toEqual([
    'It is 400.',
    'It is 400. Sorry, 500.',
  ]);
  // Both the draft that was sent first and the one made from the addition are gone once their
  // mails are out.
  expect((await backend.json('/api/mail/drafts')).drafts).toEqual([]);
});
