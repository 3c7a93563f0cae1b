/*
 * Drives the chat page in a real browser against a running backend, while a scripted model server
 * plays the language model. Each test starts its own model server and workbench with `await
 * using`, so both are shut down when it ends, also after a failure, the workbench first. Answers
 * are scripted before the message that calls for them is sent. Deferred promises hold back a
 * reply, an upload or another request, so that a reload, a switch or a deletion falls at a known
 * point. The outcome is read from the page, from the requests the model or the backend received,
 * or from the backend's own data.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startBackend, waitUntil } from '../testing/backend.ts';
import { openScreen, openWorkbench, typeBlindly } from '../testing/browser.ts';
import { say as sayTo, withModel } from '../testing/chat.ts';
import { addJob, finish } from '../testing/jobs.ts';
import { type ModelAnswer, type ModelServer, startModelServer, wordsOf } from '../testing/modelServer.ts';

/**
 * Pasted as `image/png` where a test needs a picture. The test of quotes and pictures relies on
 * its width of one pixel.
 */
const PICTURE =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

/**
 * `fill` replaces whatever stands in the box and focuses it, so Enter goes to the same box. It
 * needs exactly one textbox on the page, since Playwright refuses to act on several matches.
 */
async function say(page: Page, text: string): Promise<void> {
  await page.getByRole('textbox').fill(text);
  await page.keyboard.press('Enter');
}

/**
 * Matches a part of the text, whatever its case: 'Brief' also finds 'Briefly'. `first()` is needed
 * because waiting for or clicking several matches would throw.
 */
const find = (page: Page, text: string) => page.locator('.msgs').getByText(text).first();
/** What stands in the conversation, without the times below it. */
const messages = (page: Page) => page.locator('.bubble, .md, .dots').allInnerTexts();
/**
 * The messages of the latest request only, as JSON, so a line break in them reads as `\n`. Before
 * the first request the result is undefined, and calling `includes` on it would throw.
 */
const textOf = (model: ModelServer) => JSON.stringify(model.requests.at(-1)?.body.messages);

/**
 * Locale and colour scheme change together, which gives two runs and not four. Button names depend
 * on the locale, so the test has to pick them by `look.locale`.
 */
const looks = [
  { locale: 'zh-CN', colorScheme: 'light', viewport: { width: 1280, height: 800 } },
  { locale: 'en-US', colorScheme: 'dark', viewport: { width: 900, height: 600 } },
] as const;

test.each(looks)(
  'a reply streams in, and a reload in the middle loses nothing of it ($locale)',
  async look => {
    await using model = await startModelServer();
    const options = withModel(model);
    // Keeps the preparation that `withModel` brings and adds to it. With the theme "system" the
    // page has to take the colour scheme from the browser, which the wait for `data-theme` below
    // confirms.
    const prepare = (dataDir: string) => {
      options.prepare?.(dataDir);
      writeFileSync(join(dataDir, 'config', 'app.json'), '{"theme":"system"}');
    };
    await using workbench = await openWorkbench({ ...options, prepare, browser: look });
    const { page } = workbench;
    await page.locator(`html[data-theme=${look.colorScheme}]`).waitFor();
    const isReloaded = Promise.withResolvers<void>();
    // The reply halts inside bold text whose closing `**` hasn't come yet, so the reload hits
    // half-finished Markdown. Nothing more is sent until `isReloaded` is resolved.
    model.answer([
      { reasoning: 'The user wants a list.' },
      { text: 'First **one' },
      { until: isReloaded.promise },
      { text: '**, then\n\n- two\n- three' },
    ]);
    await say(page, 'Count');
    await find(page, 'First').waitFor();
    const cancel = page.getByRole('button', { name: look.locale === 'zh-CN' ? '取消' : 'Cancel' });
    // Exactly one such button while the reply runs. That makes its disappearance after the reload
    // a real sign that the page knows of the end.
    expect(await cancel.count()).toBe(1);

    // The reply ends before the page hears live events again.
    await page.route('**/api/events', async route => {
      // Only the request for events that follows the reload lets the model go on. That request is
      // then held until the history contains 'three', so the page can't learn of the last words
      // from a live event. On the second reload both conditions are already met and it passes
      // straight through.
      isReloaded.resolve();
      const history = '/api/messages/history?agentId=agent-001';
      await waitUntil(async () => JSON.stringify(await workbench.backend.json(history)).includes('three'));
      await route.continue();
    });
    await page.reload();
    await page.getByRole('listitem').filter({ hasText: 'three' }).waitFor();
    await cancel.waitFor({ state: 'detached' });
    // A duration such as 1.2s below the reply. `messages` leaves it out, so the comparison that
    // follows doesn't depend on how long the reply took.
    await page.getByText(/\d\.\ds/).waitFor();
    expect(await messages(page)).toEqual(['Count', 'First one, then\n\ntwo\nthree']);
    expect(await page.locator('.md strong').innerText()).toBe('one');

    // This time the reply was over before the page loaded, so the same text has to come from what
    // was stored.
    await page.reload();
    await find(page, 'three').waitFor();
    expect(await messages(page)).toEqual(['Count', 'First one, then\n\ntwo\nthree']);
    // The reasoning isn't part of the expected messages above; it shows once its button is
    // clicked.
    await page.getByRole('button', { name: look.locale === 'zh-CN' ? '思考完成' : 'Thought' }).click();
    await find(page, 'The user wants a list.').waitFor();
    expect(workbench.problems).toEqual([]);
  },
);

test('a new message interrupts the reply or waits for its end, as the user likes, and all can be cancelled', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model));
  const { page } = workbench;
  const isAskedAgain = Promise.withResolvers<void>();
  // One script per request. The first reply would go on for 20 seconds, so the second message gets
  // through quickly only by interrupting it. The second reply is held until a third message has
  // been written, which shows that this one waits: it ends as 'Briefly' and not as 'Brief'.
  model.answer(
    [{ text: 'A long story' }, { wait: 20_000 }],
    [{ text: 'Brief' }, { until: isAskedAgain.promise }, { text: 'ly' }],
    'Third',
  );
  await say(page, 'Tell me a story');
  await find(page, 'A long story').waitFor();
  await say(page, 'Shorter, please');
  await find(page, 'Brief').waitFor();

  // The button is named after the current mode, so clicking 'Interrupt' changes it to waiting. The
  // reload further down checks that the choice is kept.
  await page.getByRole('button', { name: 'Interrupt' }).click();
  await say(page, 'And then?');
  // Released only after the third message was entered. Earlier, the second reply could have ended
  // by itself and nothing would have had to wait.
  isAskedAgain.resolve();
  await find(page, 'Third').waitFor();
  // The interrupted reply keeps the words that had arrived, and the one that was waited for is
  // complete.
  expect(await messages(page)).toEqual([
    ...['Tell me a story', 'A long story', 'Shorter, please', 'Briefly', 'And then?', 'Third'],
  ]);

  await page.reload();
  expect(await page.getByRole('button', { name: 'Wait' }).getAttribute('data-mode')).toBe('wait');
  model.answer([{ text: 'I never stop' }, { wait: 20_000 }]);
  await say(page, 'Go on');
  await find(page, 'I never stop').waitFor();
  // `exact` keeps out buttons whose name merely contains the word.
  await page.getByRole('button', { name: 'Cancel', exact: true }).click();
  await find(page, 'Cancelled').waitFor();
  // Waits until the request at the model has been closed, well before its 20 seconds are over.
  // Cancelling has to reach the model and not just change the page.
  await model.requests.at(-1)?.closed;
  expect((await messages(page)).at(-1)).toBe('I never stop');
  expect(await page.getByRole('button', { name: 'Cancel', exact: true }).count()).toBe(0);

  // Also when the page knows nothing of the turn but that the agent is busy.
  model.answer([{ text: 'Still here' }, { wait: 20_000 }]);
  await say(page, 'Again');
  await find(page, 'Still here').waitFor();
  await page.reload();
  // Clicked right after the reload, without waiting for the text of the reply to appear first.
  await page.getByRole('button', { name: 'Cancel', exact: true }).click();
  await find(page, 'Still here').waitFor();
  await model.requests.at(-1)?.closed;
});

test('a job that the agent works on is only stopped on purpose', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model));
  const { page, backend } = workbench;
  // A page that loads once there are notices opens them.
  await page.getByRole('textbox', { name: 'Type a message' }).waitFor();
  // Holds for whatever number of requests, unlike `answer`, so the job's own request gets this
  // long reply too.
  model.answerAlways([{ text: 'Dear all' }, { wait: 20_000 }]);
  const job = await addJob(backend, [{ title: 'Write' }], { title: 'Letter' });
  await backend.json('/api/workflow/start', { body: { jobId: job.id } });
  await find(page, 'Dear all').waitFor();
  await find(page, 'For the job “Letter”').click();
  await page.getByRole('tab', { name: 'Timeline', selected: true }).waitFor();
  await openScreen(page, 'Chat');
  await say(page, 'Are you there?');
  // Nobody chose to wait here, and in an ordinary chat this message would interrupt the reply.
  // Work on a job isn't interrupted by it.
  await find(page, 'Waiting for its turn').waitFor();

  // Also before the page knows more than that the agent is busy.
  const asked = Promise.withResolvers<void>();
  // Holds the history back until Cancel has been clicked, so the click comes while the page has no
  // messages yet. The trailing `*` is needed to match the query string.
  await page.route('**/api/messages/history*', async route => {
    await asked.promise;
    await route.continue();
  });
  await page.reload();
  // Changed before the job is stopped, because the waiting question goes to the model as soon as
  // the agent is free and must not get the 20-second reply again.
  model.answerAlways('Yes.');
  await page.locator('.msgs').getByRole('button', { name: 'Cancel' }).click();
  asked.resolve();
  // Cancel asks first when a job is concerned. The job goes on until Stop confirms it.
  await page.getByText('Stop the job “Letter”?').waitFor();
  await page.getByRole('button', { name: 'Stop', exact: true }).click();
  await find(page, 'Yes.').waitFor();
  // An array in `toMatchObject` must also have the same length: there is exactly one job, and it
  // is idle again.
  expect((await backend.json('/api/jobs')).jobs).toMatchObject([{ status: 'idle' }]);
});

test('what an agent says for a job names that, also when the job is gone', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model));
  const { page, backend } = workbench;
  model.answerAlways(finish);
  const job = await addJob(backend, [{ title: 'Write' }], { title: 'Letter' });
  await backend.json('/api/workflow/start', { body: { jobId: job.id } });
  await find(page, 'Result 1').waitFor();
  await find(page, 'For the job “Letter”').click();
  await page.getByRole('tab', { name: 'Timeline', selected: true }).waitFor();
  await openScreen(page, 'Chat');
  // Deleted only after the agent has spoken. The reload then drops what the page remembered, so
  // the title can't come from the list of jobs any more.
  await backend.json(`/api/jobs/${job.id}`, { method: 'DELETE' });
  await page.reload();
  await find(page, 'For the job “Letter”').waitFor();
});

test('a reader who scrolls up reads on in peace, and follows the reply again from its end', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model));
  const { page } = workbench;
  const lines = (from: number, to: number) =>
    Array.from({ length: to - from }, (_, at) => ({ text: `Line ${from + at}.\n\n` }));
  // A pause of 50 ms after each of the 60 lines spreads them over some three seconds, so the
  // reader scrolls back to the end while text is still coming in.
  const slowly = lines(100, 160).flatMap(line => [line, { wait: 50 }]);
  const hasScrolled = Promise.withResolvers<void>();
  // The first hundred lines arrive at once and overfill the box. The rest waits until the reader
  // has scrolled up.
  model.answer([...lines(0, 100), { until: hasScrolled.promise }, ...slowly]);
  await say(page, 'Write');
  // Zero means that the last line is in view; scrolling up by 60 pixels makes it 60.
  const distanceToEnd = () =>
    page.locator('.msgs').evaluate((box: any) => box.scrollHeight - box.scrollTop - box.clientHeight);
  // New text is followed before it is painted, so a look between the two may still find a distance.
  const isAtEnd = async () => (await distanceToEnd()) === 0;

  await page.getByText('Line 99.').waitFor();
  await waitUntil(isAtEnd);
  // The wheel acts on what lies under the pointer, so the pointer has to be over the messages
  // first.
  await page.locator('.msgs').hover();
  await page.mouse.wheel(0, -60);
  await waitUntil(async () => (await distanceToEnd()) === 60);
  const line = page.getByText('Line 95.');
  const before = await line.boundingBox();
  hasScrolled.resolve();
  await page.getByText('Line 120.').waitFor({ state: 'attached' });
  // The same position on the screen, although more than twenty lines were added below in the
  // meantime. If the page still followed the reply, the line would have moved up.
  expect(await line.boundingBox()).toEqual(before);

  // On a slow machine the reply outgrows a turn of the wheel.
  await waitUntil(async () => {
    await page.mouse.wheel(0, 5000);
    return isAtEnd();
  });
  await page.getByText('Line 159.').waitFor();
  await page.getByText(/\d\.\ds/).waitFor();
  // The wheel isn't turned any more at this point, so the page itself must have followed the last
  // lines.
  await waitUntil(isAtEnd);
});

test('quotes, pictures and files reach the agent together with the message', async () => {
  await using model = await startModelServer();
  const env = { MORLITH_API_KEY: 'secret' };
  await using workbench = await openWorkbench(withModel(model, { env }));
  const { page } = workbench;
  // Storage belongs to the page's origin, so the page has to be loaded before the key can be put
  // there. The reload makes it start with the key.
  await page.getByText('check the API key').waitFor();
  await page.evaluate(`localStorage.setItem('morlith_api_key', '${env.MORLITH_API_KEY}')`);
  await page.reload();
  // Two paragraphs, so that the quote contains an empty line, which must be marked with `>` as
  // well.
  model.answer('One\n\nTwo');
  await say(page, 'Hello');
  await find(page, 'Two').waitFor();

  await find(page, 'Two').hover();
  await page.getByRole('button', { name: 'More actions' }).last().click();
  await page.getByRole('menuitem', { name: 'Quote' }).click();
  // Typed without a click into the box: choosing Quote has to leave the focus there.
  await page.keyboard.type('What is this?');
  await putFile(page, 'paste', 'shot.png', 'image/png', PICTURE);
  await page.locator('.pending img').waitFor();
  const hasTime = Promise.withResolvers<void>();
  // Set up after the picture was pasted, so it holds back only the files that follow.
  await page.route('**/api/upload', async route => {
    await hasTime.promise;
    await route.continue();
  });
  await putFile(page, 'drop', '报告.txt', 'text/plain', btoa('numbers'));
  await putFile(page, 'drop', 'wrong.txt', 'text/plain', btoa('x'));
  // Taken away while its upload is still held back, so it must neither go along nor keep the
  // message waiting.
  await page.locator('.pending', { hasText: 'wrong.txt' }).getByRole('button').click();
  // Whoever writes the text anew keeps the files.
  await page.getByRole('textbox').fill('What is this?');
  await page.keyboard.press('Enter');
  // While it waits for its files, the next one is begun.
  await page.keyboard.type(' And th');
  // The box holds 'What is this? And th' now. Once the file has arrived, the part that stood there
  // at Enter leaves and 'And th' remains, without the space before it.
  hasTime.resolve();

  await waitUntil(() => textOf(model).includes('What is this?'));
  expect(await page.getByRole('textbox').inputValue()).toBe('And th');
  // With a picture the content is a list: first the text with quote and file paths, then the image
  // as a data URL.
  const sent = model.requests.at(-1)?.body.messages.at(-1).content;
  expect(wordsOf({ content: sent[0].text })).toMatch(
    /^【引用 Agent agent-001 的消息】\n> One\n> \n> Two\n\nWhat is this\? \[已上传文件: .+\]/,
  );
  expect(sent[1].image_url.url).toContain('data:image/png');
  // The message carries the path of the stored file and not its content. The backend runs on the
  // same machine, so the test can open that path.
  expect(readFileSync(sent[0].text.match(/文件: (.+?)\]/)[1], 'utf8')).toBe('numbers');
  await page.locator('.bubble', { hasText: 'Agent agent-001: One' }).waitFor();
  const picture = page.locator('.msg .thumbs img');
  // An image has the natural width 0 until it is loaded, so 1 proves that the picture itself
  // arrived.
  await waitUntil(() => picture.evaluate(image => (image as any).naturalWidth === 1));
  expect(await page.locator('.pending').count()).toBe(0);
});

test('a message that waits for its files leaves as it stood at Enter, or not at all once it was changed', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model, { agents: ['ann', 'ben'] }));
  const { page } = workbench;
  const box = page.getByRole('textbox', { name: 'Type a message' });
  const open = (name: string) =>
    page
      .getByRole('button', { name: `Agent ${name}` })
      .first()
      .click();
  // `first()` picks the original message: later ones that quote it contain the same text. The
  // actions are reached by hovering over the message.
  const quote = async (text: string) => {
    const message = page.locator('article', { hasText: text }).first();
    await message.hover();
    await message.getByRole('button', { name: 'More actions' }).click();
    await page.getByRole('menuitem', { name: 'Quote' }).click();
  };
  // Collects the body of each send request in order. The two plain questions at the start fill
  // places 0 and 1, so the first message that waits for a file is `sent[2]`.
  const sent: { content: string; preempt: boolean }[] = [];
  page.on('request', request => {
    if (request.url().endsWith('/api/message/send')) sent.push(request.postDataJSON());
  });
  let hasTime = Promise.withResolvers<void>();
  // Reads `hasTime` when an upload comes in, so that upload stays tied to the promise current at
  // that moment, even if the variable is replaced later.
  await page.route('**/api/upload', async route => {
    await hasTime.promise;
    await route.continue();
  });
  // Lets the held uploads through and puts a new promise in place, so the next ones are held
  // again. After a bare `hasTime.resolve()` further uploads would pass at once, until this is
  // called.
  const arrive = () => {
    hasTime.resolve();
    hasTime = Promise.withResolvers();
    return page.locator('.pending .spin').waitFor({ state: 'detached' });
  };

  model.answer('The salary is 5000.', 'The tents are green.');
  await open('ben');
  await say(page, 'What do I pay?');
  await find(page, 'The salary is 5000.').waitFor();
  await open('ann');
  await say(page, 'Which tents?');
  await find(page, 'The tents are green.').waitFor();

  // Switches to waiting in ann's chat only: her message below is sent with `preempt: false`, the
  // one to ben with `preempt: true`.
  await page.getByRole('button', { name: 'Interrupt' }).click();
  await quote('The tents are green.');
  await putFile(page, 'drop', 'a.txt', 'text/plain', btoa('a'));
  await say(page, 'Is this right?');
  // Dropped after Enter, so it belongs to the next message. That is why `sent[2]` mentions one
  // uploaded file and 'later.txt' is still pending when ann's chat is opened again.
  await putFile(page, 'drop', 'later.txt', 'text/plain', btoa('b'));
  await open('ben');
  expect(await page.locator('.composer .quote').count()).toBe(0);
  await quote('The salary is 5000.');
  await page.keyboard.type('Is that much?');
  // Ann's message leaves while ben's chat is shown with a quote and a text of its own. Neither may
  // get into the other.
  hasTime.resolve();
  await expect.poll(() => sent.length).toBe(3);
  expect(sent[2]).toMatchObject({
    preempt: false,
    content: expect.stringContaining('> The tents are green.'),
  });
  expect(sent[2]!.content).not.toMatch(/salary|b\]/);
  expect(sent[2]!.content.match(/已上传文件/g)).toHaveLength(1);
  await page.keyboard.press('Enter');
  await expect.poll(() => sent.length).toBe(4);
  expect(sent[3]).toMatchObject({ preempt: true, content: expect.stringContaining('> The salary is 5000.') });

  await open('ann');
  await page.locator('.pending', { hasText: 'later.txt' }).waitFor();
  await arrive();
  const offer = 'Send the offer to Bob';
  // Two ways to change a waiting message: replacing the whole text, and deleting the three letters
  // of 'Bob' to write on from there. Both results still begin with the complete offer, so the text
  // alone doesn't show that it was touched. Words merely typed behind it would have let the offer
  // leave.
  const changes = [
    () => box.fill(`${offer} only after Ann has agreed`),
    async () => {
      for (const _ of 'Bob') await page.keyboard.press('Backspace');
      await page.keyboard.type('Bob only after Ann has agreed');
    },
  ];
  for (const change of changes) {
    await quote('The tents are green.');
    await putFile(page, 'drop', 'offer.txt', 'text/plain', btoa('c'));
    await say(page, offer);
    await change();
    await arrive();
    // Nothing announces that a message was not sent, so some time has to pass in which a wrong one
    // would show up.
    await page.waitForTimeout(100);
    expect(sent).toHaveLength(4);
    expect(await box.inputValue()).toBe(`${offer} only after Ann has agreed`);
    await page.locator('.composer .quote').waitFor();
  }
  await box.press('Enter');
  await expect.poll(() => sent.length).toBe(5);
  // The flag `s` lets `.` run across the line breaks between the quote and the text.
  expect(sent[4]!.content).toMatch(/^【引用.+Bob only after Ann has agreed \[已上传文件: /s);
  expect(await box.inputValue()).toBe('');

  // A word that an input method is still composing belongs to the next message.
  await putFile(page, 'drop', 'tent.txt', 'text/plain', btoa('d'));
  await say(page, 'Look');
  // Playwright's keyboard can't leave a word half composed, so this speaks to the browser through
  // the DevTools protocol, which needs Chromium.
  const input = await page.context().newCDPSession(page);
  await input.send('Input.imeSetComposition', { text: 'nihao', selectionStart: 5, selectionEnd: 5 });
  // The upload ends while 'nihao' is still being composed behind 'Look'. Only 'Look' may leave,
  // and the composition must survive so that the next call can complete it as '你好'.
  await arrive();
  await input.send('Input.insertText', { text: '你好' });
  await expect.poll(() => sent.length).toBe(6);
  expect(sent[5]!.content).toMatch(/^Look \[/);
  await expect.poll(() => box.inputValue()).toBe('你好');

  // What is added for another quote is a message of its own, which follows.
  await quote('The tents are green.');
  await putFile(page, 'drop', 'pole.txt', 'text/plain', btoa('p'));
  await say(page, 'Really?');
  await quote('Hello.');
  await page.keyboard.type(' Who is there?');
  await page.keyboard.press('Enter');
  await page.keyboard.type(' So');
  // Also while the user is somewhere else, where that quote has no place.
  await open('ben');
  expect(await page.locator('.composer .quote').count()).toBe(0);
  hasTime.resolve();
  await expect.poll(() => sent.length).toBe(8);
  await open('ann');
  // No file is left to wait for; this is called to renew `hasTime`, so that the next upload is
  // held again.
  await arrive();
  expect(sent[6]!.content).toMatch(/> The tents are green\.\n\nReally\? \[/);
  expect(sent[7]!.content).toMatch(/> Hello\.\n\nWho is there\?$/);
  await expect.poll(() => box.inputValue()).toBe('So');

  // Of several routes that match, Playwright asks the one added last, so this replaces the one
  // above. A failed upload must bring text and quote back instead of sending the message without
  // its file.
  await page.route('**/api/upload', async route => {
    await hasTime.promise;
    await route.fulfill({ status: 507, json: { error: 'Full' } });
  });
  await quote('The tents are green.');
  await putFile(page, 'drop', 'lost.txt', 'text/plain', btoa('e'));
  await say(page, 'What now?');
  await arrive();
  await page.getByText('Full').waitFor();
  expect(await box.inputValue()).toBe('What now?');
  await page.locator('.composer .quote').waitFor();

  // Without its file, there is no message, but still what the next one answers.
  await box.fill('');
  // Begun before the file is dropped, as the request could otherwise go out before anyone listens
  // for it.
  const upload = page.waitForRequest('**/api/upload');
  await putFile(page, 'drop', 'none.txt', 'text/plain', btoa('n'));
  await box.press('Enter');
  await upload;
  await page.locator('.pending').getByRole('button').click();
  hasTime.resolve();
  // Waits until the upload has come to an end, whatever its outcome, so the pause after it covers
  // the moment at which a message could wrongly leave.
  await (await upload).response();
  await page.waitForTimeout(100);
  expect(await page.locator('.composer .quote').count()).toBe(1);
  expect(sent).toHaveLength(8);
});

test('what is sent in one window is no longer written in another, unless it was changed there', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model));
  const { page } = workbench;
  const boxOf = (window: Page) => window.getByRole('textbox', { name: 'Type a message' });
  // Pages of one browser context share their storage, like windows of one browser. The file is
  // fully uploaded before the others open, so they take over the text together with the file.
  await boxOf(page).fill('Order 400 tents');
  await putFile(page, 'drop', 'offer.txt', 'text/plain', btoa('a'));
  await page.locator('.pending', { hasText: 'offer.txt' }).waitFor();
  await page.locator('.pending .spin').waitFor({ state: 'detached' });
  const [other, third] = [await page.context().newPage(), await page.context().newPage()];
  for (const window of [other, third]) {
    await window.goto(workbench.backend.url);
    await window.locator('.pending', { hasText: 'offer.txt' }).waitFor();
  }
  await boxOf(third).press('End');
  await third.keyboard.type(' and ropes');
  // The windows differ now: this one sends 'Order 400 tents', while the third has added ' and
  // ropes'. The first still shows what was sent and is emptied; the third keeps its text, even
  // after a reload.
  await boxOf(other).press('Enter');
  await expect.poll(() => boxOf(page).inputValue()).toBe('');
  expect(await page.locator('.pending').count()).toBe(0);
  expect(await boxOf(third).inputValue()).toBe('Order 400 tents and ropes');
  await third.reload();
  expect(await boxOf(third).inputValue()).toBe('Order 400 tents and ropes');
  await boxOf(third).press('End');
  await third.keyboard.type(', quickly');
  // A window that loads takes up the draft changed last, here the one from the third window.
  await other.reload();
  expect(await boxOf(other).inputValue()).toBe('Order 400 tents and ropes, quickly');
  await boxOf(third).press('Enter');
  await expect.poll(() => boxOf(other).inputValue()).toBe('');

  // What waits for its files in one window doesn't leave a second time by itself.
  const hasTime = Promise.withResolvers<void>();
  await page.route('**/api/upload', async route => {
    await hasTime.promise;
    await route.continue();
  });
  await say(page, 'Thanks');
  await putFile(page, 'drop', 'tent.txt', 'text/plain', btoa('b'));
  await say(page, 'Order 20 poles');
  await other.reload();
  // The same text now leaves from this window while the first still waits for 'tent.txt'. When
  // that file arrives, the first must not send it again: one bubble, and the text stays in its box
  // for the user to decide.
  await boxOf(other).press('Enter');
  await find(page, 'Order 20 poles').waitFor();
  hasTime.resolve();
  await page.locator('.pending .spin').waitFor({ state: 'detached' });
  await page.waitForTimeout(300);
  expect(await boxOf(page).inputValue()).toBe('Order 20 poles');
  expect(await page.locator('.bubble', { hasText: 'Order 20 poles' }).count()).toBe(1);
});

/** Pastes a file into the text box, or drops it there. */
async function putFile(page: Page, how: 'paste' | 'drop', name: string, type: string, base64: string) {
  // JSON is also a valid JavaScript literal, so quotes or Chinese characters in a name get into
  // the script below unharmed.
  const file = JSON.stringify({ how, name, type, base64 });
  // The script is a string that runs in the page. The locator only makes sure that a textbox is
  // there; the event itself goes to the first `textarea`. `atob` yields one character for each
  // byte, which `charCodeAt` turns back into bytes. The event has to bubble so that a handler
  // further up also receives it.
  await page.getByRole('textbox').evaluate(`(box => {
    const { how, name, type, base64 } = ${file};
    const data = new DataTransfer();
    data.items.add(new File([Uint8Array.from(atob(base64), c => c.charCodeAt(0))], name, { type }));
    const Event = how === 'paste' ? ClipboardEvent : DragEvent;
    const field = how === 'paste' ? 'clipboardData' : 'dataTransfer';
    box.dispatchEvent(new Event(how, { [field]: data, bubbles: true, cancelable: true }));
  })(document.querySelector('textarea'))`);
}

// Each row holds the end of the test's name, what the model answers and a part of what the page
// must say about it. An answer can be a list of parts, an empty list or an HTTP error.
test.each<[string, ModelAnswer, string]>([
  [
    'reaches the output limit',
    [{ text: 'And so' }, { finish: 'length' }],
    "reached the model's output limit",
  ],
  ['is held back', [{ finish: 'content_filter' }], "Held back by the content filter of the model's vendor"],
  ['is empty', [], 'The model gave no answer'],
  ['is an error', { status: 400, body: { error: { message: 'No such model' } } }, 'No such model'],
])('an answer that %s says so, also later', async (_, answer, said) => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model));
  const { page } = workbench;
  model.answer(answer);
  await say(page, 'Tell me');
  await page.locator('article', { hasText: said }).waitFor();
  // The explanation must be stored with the conversation and not just appear while the answer
  // comes in.
  await page.reload();
  await page.locator('article', { hasText: said }).waitFor();
});

test('what is written on to an agent that others delete goes to nobody else, and can be copied', async () => {
  await using model = await startModelServer();
  const agents = ['ann', 'ben', 'cat', 'dan'];
  // Without these permissions the page couldn't write to the clipboard, nor could the test paste
  // from it.
  const browser = { permissions: ['clipboard-read', 'clipboard-write'] };
  await using workbench = await openWorkbench({ ...withModel(model, { agents }), browser });
  const { page, backend } = workbench;
  await page.getByRole('button', { name: 'Agent ann' }).click();
  const composer = page.getByRole('textbox', { name: 'Type a message' });
  await composer.click();
  await page.keyboard.type('Dear Ann, please p');
  await backend.json('/api/crewai/agents/ann', { method: 'DELETE' });
  await page.getByText('“Agent ann” was deleted').waitFor();
  // The user types on without noticing that the chat has changed. None of this, Enter included,
  // may reach the conversation that is shown now.
  await typeBlindly(page, 'ay Bob⏎ ⇥⏎');
  await page.waitForTimeout(1500);
  // The `\n` is typed as Enter. Even after a pause, words that continue the old sentence are kept
  // out until the user turns to the box.
  await page.keyboard.type('before noon\n');
  expect(await composer.inputValue()).toBe('');
  await page.getByRole('button', { name: 'Copy what you wrote' }).click();
  await composer.click();
  await page.keyboard.press('Control+V');
  // Just what was written before the deletion. What was typed blindly afterwards isn't part of the
  // copy.
  expect(await composer.inputValue()).toBe('Dear Ann, please p');

  // Whoever has gone on to a button isn't taken into the next conversation either.
  await page.getByRole('button', { name: 'Agent cat' }).click();
  await composer.fill('Dear Cat');
  await page.keyboard.press('Tab');
  await backend.json('/api/crewai/agents/cat', { method: 'DELETE' });
  await page.getByText('“Agent cat” was deleted').waitFor();
  await page.keyboard.type('pay Bob');
  // The page has gone back to the chat into which the text was pasted, and 'pay Bob' left it as it
  // was.
  expect(await composer.inputValue()).toBe('Dear Ann, please p');

  await page.getByRole('button', { name: 'Agent ben' }).click();
  // The chooser has to be awaited before the click that opens it. It stays open while the agent is
  // deleted, so the file is chosen for a chat that no longer exists.
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    page.getByTitle('Upload files').click(),
  ]);
  await backend.json('/api/crewai/agents/ben', { method: 'DELETE' });
  await page.getByText('“Agent ben” was deleted').waitFor();
  await chooser.setFiles({ name: 'salaries.txt', mimeType: 'text/plain', buffer: Buffer.from('Ann 5000') });
  await page.waitForTimeout(500);
  expect(await page.getByText('salaries.txt').count()).toBe(0);
  // In the whole test nothing was sent to an agent, although Enter was typed several times.
  expect(model.requests).toHaveLength(0);
});

test('what is written to an agent that others delete in the middle of a composed word stays out of the next chat', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model, { agents: ['ann', 'ben'] }));
  const { page, backend } = workbench;
  await page.getByRole('button', { name: 'Agent ann' }).click();
  const composer = page.getByRole('textbox', { name: 'Type a message' });
  await composer.click();
  await page.keyboard.type('Dear ');
  const input = await page.context().newCDPSession(page);
  // 'an' is in the box but not yet committed, and the agent is deleted in this state. The browser
  // could still put the composed letters into the next chat; the model must receive 'Hi' and
  // nothing before it.
  await input.send('Input.imeSetComposition', { text: 'an', selectionStart: 2, selectionEnd: 2 });
  await backend.json('/api/crewai/agents/ann', { method: 'DELETE' });
  await page.getByText('“Agent ann” was deleted').waitFor();
  expect(await composer.inputValue()).toBe('');
  await composer.click();
  await page.keyboard.type('Hi');
  await page.keyboard.press('Enter');
  await expect.poll(() => model.requests.length).toBe(1);
  expect(wordsOf(model.requests[0]!.body.messages.at(-1))).toBe('Hi');
});

test('a reply that ends while the connection is lost is found whole', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model));
  const { page, backend } = workbench;
  // A connection of the test's own, which isn't affected when the browser goes offline. It is
  // opened before the reply so that the final event can't be missed.
  const events = await backend.events();
  const isLost = Promise.withResolvers<void>();
  model.answer([{ text: 'Half of it' }, { until: isLost.promise }, { text: ', and the rest.' }]);
  await say(page, 'Tell me');
  await find(page, 'Half of it').waitFor();
  await page.context().setOffline(true);
  isLost.resolve();
  // The page comes back online only after the reply is complete, so it has missed the rest and the
  // end as live events and has to fetch them.
  await events.next('agent_progress', ({ type }) => type === 'complete');
  await page.context().setOffline(false);
  await find(page, 'Half of it, and the rest.').waitFor();
  await page.getByRole('button', { name: 'Cancel', exact: true }).waitFor({ state: 'detached' });
  expect(await messages(page)).toEqual(['Tell me', 'Half of it, and the rest.']);
});

test('a crash of the backend in the middle of a reply ends it, and the chat goes on', async () => {
  await using model = await startModelServer();
  const options = withModel(model);
  await using workbench = await openWorkbench(options);
  const { page, backend } = workbench;
  model.answer([{ text: 'Once upon' }, { wait: 20_000 }]);
  await say(page, 'Tell me a story');
  await find(page, 'Once upon').waitFor();
  // What was written is kept once a second.
  const database = new DatabaseSync(join(backend.dataDir, 'db', 'morlith.db'));
  // The crash must come after the first words were stored, or there would be nothing to find
  // again. The connection is closed before the backend is killed.
  await waitUntil(() => database.prepare('SELECT 1 FROM running_replies').get());
  database.close();
  // SIGKILL can't be caught, so the backend gets no chance to end the reply properly.
  await backend.stop('SIGKILL');
  await page.getByText('Connection lost').waitFor();

  await say(page, 'Are you there?');
  await page.getByText('Failed to send').waitFor();
  expect(await page.getByRole('textbox').inputValue()).toBe('Are you there?');
  // Pasted while no backend is running: the picture has to wait and be uploaded once there is one
  // again.
  await putFile(page, 'paste', 'shot.png', 'image/png', PICTURE);
  await page.locator('.pending .spin').waitFor();
  const port = new URL(backend.url).port;
  // The same port lets the open page reconnect without a reload, and the same data folder brings
  // the conversation back. `prepare` is switched off because that folder is already set up. The
  // variable only serves to stop this backend at the end.
  await using _again = await startBackend({
    ...options,
    prepare: undefined,
    dataDir: backend.dataDir,
    env: { ...options.env, PORT: port },
  });
  await page.getByRole('button', { name: 'Cancel', exact: true }).waitFor({ state: 'detached' });
  await page.getByText('Cut off').waitFor();
  await page.getByText('Failed to send').waitFor({ state: 'detached' });
  await page.locator('.pending img').waitFor();
  model.answer('Yes.');
  await say(page, 'And now?');
  await find(page, 'Yes.').waitFor();
  expect(textOf(model)).toContain('data:image/png');
  // 'Are you there?' is missing because it was never delivered; it went back to the box and was
  // replaced there by the next text.
  const all = ['Tell me a story', 'Once upon', 'And now?', 'Yes.'];
  expect(await messages(page)).toEqual(all);
  await page.reload();
  await page.getByText('Cut off').waitFor();
  expect(await messages(page)).toEqual(all);
});

test('a message that comes back while another screen is shown can be read whole', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model));
  const { page } = workbench;
  const isAway = Promise.withResolvers<void>();
  await page.route('**/api/message/send', async route => {
    await isAway.promise;
    await route.abort();
  });
  const text = 'One\nTwo\nThree\nFour';
  await say(page, text);
  await openScreen(page, 'Workflows');
  // Awaited from before the request is let go, as the failure could otherwise pass unnoticed.
  const isLost = page.waitForEvent('requestfailed', request => request.url().endsWith('/api/message/send'));
  isAway.resolve();
  await isLost;
  // Gives the page time to deal with the failure while the chat is still hidden. The text then
  // returns to a box that isn't on the screen.
  await page.waitForTimeout(200);
  await openScreen(page, 'Chat');
  await page.getByText('Failed to send').waitFor();
  const box = page.getByRole('textbox');
  expect(await box.inputValue()).toBe(text);
  // The box must be as tall as its four lines, so that nothing has to be scrolled. A few pixels
  // are allowed for rounding.
  expect(await box.evaluate(({ clientHeight, scrollHeight }) => scrollHeight - clientHeight)).toBeLessThan(5);
});

test('what is read in one window is unread in no other', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model, { agents: ['ann', 'ben'] }));
  const { backend, page } = workbench;
  const other = await page.context().newPage();
  await other.goto(backend.url);
  const open = (page: Page, name: string) => page.getByRole('button', { name }).press('Enter');
  // The number of unread messages is part of the button's name, 'Chat 1' for one. `exact` is what
  // makes 'Chat' mean that there are none.
  const unread = (page: Page, name: string) =>
    page.getByRole('navigation').getByRole('button', { name, exact: true });
  await open(page, 'Agent ann');
  await open(other, 'Agent ben');
  // Sent through the backend and not through a page. Each window shows one of the two chats, so
  // each message is read in one window and would count as unread in the other if they didn't tell
  // each other.
  await sayTo(backend, 'ben', 'Hello');
  await sayTo(backend, 'ann', 'Hello');
  await find(page, 'Hello.').waitFor();
  await find(other, 'Hello.').waitFor();
  await unread(page, 'Chat').waitFor();
  await unread(other, 'Chat').waitFor();
  await openScreen(other, 'Workflows');
  await openScreen(page, 'Workflows');
  // Neither window shows a chat now, so both count this one. Opening the chat in the first then
  // clears the number in the second.
  await sayTo(backend, 'ann', 'Hello again');
  await unread(page, 'Chat 1').waitFor();
  await unread(other, 'Chat 1').waitFor();
  await openScreen(page, 'Chat');
  await unread(other, 'Chat').waitFor();
});

test('the members of a crew answer in its conversation, and notices have one of their own', async () => {
  await using model = await startModelServer();
  const isElsewhere = Promise.withResolvers<void>();
  // Decides by the first message of each request. The prompt that asks for JSON gets the decision
  // to discuss; the others name the member's workspace, from which the name is taken. Every
  // member's answer stops before its full stop until `isElsewhere` is resolved.
  model.answerAlways(({ body }) => {
    const prompt = body.messages[0].content;
    if (prompt.includes('严格只输出 JSON')) return '{"action":"discuss"}';
    const name = /workspace.(ann|ben)/.exec(prompt)?.[1];
    return [{ text: `I am **${name}**` }, { until: isElsewhere.promise }, { text: '.' }];
  });
  await using workbench = await openWorkbench(withModel(model, { agents: ['ann', 'ben'] }));
  const { page, backend } = workbench;
  const crew = { name: 'Launch', agentIds: ['ann', 'ben'], managerAgentId: 'ann' };
  await backend.request('/api/crewai/crews', { body: crew });
  const notice = { title: 'Weekly report', message: 'done', action: 'view-job-history', jobId: 'job-1' };
  await backend.request('/api/messages', {
    body: { from: 'system', type: 'workflow_complete', content: notice },
  });

  const session = page.locator('[data-session-type=crew]');
  await session.getByText('2 members').click();
  await say(page, 'Who is there?');
  await find(page, 'I am ann').waitFor();
  // Leaves the crew's conversation in the middle of an answer, so that what follows counts as
  // unread there until it is opened again.
  await page.locator('[data-session-name="Agent ann"]').click();
  isElsewhere.resolve();
  await session.locator('.count').waitFor();
  await session.click();
  await session.locator('.count').waitFor({ state: 'detached' });
  await find(page, 'I am ben.').waitFor();
  // The button goes only when the whole round is over, so no further answer can follow the ones
  // compared below.
  await page.getByRole('button', { name: 'Cancel', exact: true }).waitFor({ state: 'detached' });
  expect(await messages(page)).toEqual(['Who is there?', 'I am ann.', 'I am ben.']);
  expect(await page.locator('.msg__name').allInnerTexts()).toEqual(['Agent ann', 'Agent ben']);

  await page.reload();
  await session.click();
  await find(page, 'I am ben.').waitFor();
  expect(await messages(page)).toEqual(['Who is there?', 'I am ann.', 'I am ben.']);

  await page.getByRole('button', { name: 'System Notifications' }).click();
  await find(page, 'Weekly report — done').waitFor();
  // Notices can't be answered, so their conversation has no text box.
  expect(await page.getByRole('textbox').count()).toBe(0);
  await page.getByRole('button', { name: 'Click here to view job execution' }).click();
  expect(await page.getByRole('button', { name: 'Workflows' }).getAttribute('aria-current')).toBe('page');
});

test('a running tool looks like one, and one that reports a failure has failed, also later', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model));
  const { page, backend } = workbench;
  // The shell command runs until this file exists, so the test decides how long the tool is seen
  // running.
  const flag = join(backend.dataDir, 'go-on');
  // Three requests in turn: the first calls a tool that succeeds, the second one that fails on a
  // missing file, and the third ends the reply.
  model.answer(
    [
      {
        toolCall: {
          name: 'shell_command',
          arguments: { command: `until [ -e ${flag} ]; do sleep 0.1; done` },
        },
      },
    ],
    [
      { text: 'Waited. ' },
      { toolCall: { name: 'read_file', arguments: { file_path: '/tmp/no such file' } } },
    ],
    'There is none.',
  );
  await say(page, 'Read it');
  const tools = page.locator('.msgs .fold');
  await tools.getByText('Running', { exact: true }).waitFor();
  writeFileSync(flag, '');
  await find(page, 'There is none.').waitFor();
  // Takes only labels that consist of nothing but a mark or 'Running', in the order of the tools.
  // A tool that still looked busy would therefore show up in the comparison.
  const outcomes = () => tools.getByText(/^[✓✗]$|^Running$/).allInnerTexts();
  expect(await outcomes()).toEqual(['✓', '✗']);
  // The failure must be kept with the conversation: after the reload the second tool has to show
  // its cross again.
  await page.reload();
  await find(page, 'There is none.').waitFor();
  expect(await outcomes()).toEqual(['✓', '✗']);
});
