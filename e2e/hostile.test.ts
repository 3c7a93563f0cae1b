/*
 * Checks that what a model or a document contains can neither make the page send requests unasked
 * nor bring it to a halt. A website on this computer notes the requests it gets, while a reply and
 * a document point pictures at it. It must hear nothing until the user presses the button that
 * loads pictures from that host; then they have to appear in the document, and in the chat even
 * after a reload. The second test puts a word of 100,000 characters through the input, a reply and
 * a document, and waits for the text behind it.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openScreen, openWorkbench } from '../testing/browser.ts';
import { withModel } from '../testing/chat.ts';
import { startModelServer } from '../testing/modelServer.ts';

/**
 * It has to be a picture that the browser can draw, as isShown waits for a natural width above 0.
 */
const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

/** A website that notes what it is asked for. */
async function startWebsite() {
  const asked: string[] = [];
  const server = createServer((req, res) => {
    asked.push(req.url!);
    res.setHeader('Content-Type', 'image/png').end(PIXEL);
  });
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done));
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { host, asked, [Symbol.dispose]: () => void server.close() };
}

const isShown = (page: Page, address: string) =>
  page.waitForFunction(
    `[...document.images].some(image => image.src === ${JSON.stringify(address)} && image.naturalWidth > 0)`,
  );

test('what an agent writes sends nothing away and doesn’t hang the page', async () => {
  using website = await startWebsite();
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model));
  const { page, backend } = workbench;
  const spy = (name: string) => `http://${website.host}/${name}?secret`;
  // The queries 0 to 7 make eight different addresses, so the browser can't treat them as one
  // picture. Browsers open about six connections at a time to an HTTP/1.1 host, so requests that
  // stay open could hold up the rest of the page.
  const events = Array.from({ length: 8 }, (_, at) => `![](/api/events?${at})`).join(' ');
  model.answer(`Here you are: ![Sales](${spy('reply')}) ${events} ![](${backend.url}/api/events)`);
  await page.getByRole('textbox').fill('Show me');
  await page.keyboard.press('Enter');
  const ask = page.getByRole('button', { name: `Load pictures from ${website.host}`, exact: false });
  await ask.waitFor();

  const content = `# Notes\n\n![Costs](${spy('block')})\n\nA ![small](${spy('inline')}) one\n\n![](/api/events)`;
  const { id } = await backend.json('/api/docs', { body: { title: 'Notes', content } });
  await openScreen(page, 'Knowledge');
  await page.getByRole('button', { name: 'Notes', exact: true }).press('Enter');
  // One button stands for the block picture and one for the inline picture. The count doesn't wait
  // by itself, hence the poll.
  await expect.poll(() => ask.count()).toBe(2);
  expect(website.asked).toEqual([]);
  await ask.first().click();
  await isShown(page, spy('block'));
  await isShown(page, spy('inline'));
  // The user's consent must not be written into the document.
  expect((await backend.json(`/api/docs/${id}`)).content).toBe(content);

  await openScreen(page, 'Chat');
  await isShown(page, spy('reply'));
  await page.reload();
  await isShown(page, spy('reply'));
});

test('a word of 100 KB doesn’t freeze the page', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model));
  const { page, backend } = workbench;
  page.setDefaultTimeout(20_000);
  const word = 'x+'.repeat(50_000);
  // The first two dollar signs are plain text and the third opens the placeholder, so the word
  // comes once between double dollars and once bare.
  model.answer(`$$${word}$$\n\n${word}\n\nThe end`);
  await page.getByRole('textbox').fill(word);
  // The whole word has to fit into the field, but its first 10,000 characters are what is sent.
  await page.getByRole('textbox').fill(word.slice(0, 10_000));
  await page.keyboard.press('Enter');
  await page.getByText('The end', { exact: true }).waitFor();
  await backend.json('/api/docs', { body: { title: 'Long', content: `# Long\n\n${word}\n\nThe last line` } });
  await openScreen(page, 'Knowledge');
  await page.getByRole('button', { name: 'Long', exact: true }).press('Enter');
  await page.getByText('The last line', { exact: true }).waitFor();
});
