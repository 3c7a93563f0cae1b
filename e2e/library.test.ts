/*
 * Works with the library screen as a user would, by mouse, by keyboard and by dropping files,
 * while a backend stores and indexes what arrives. The backend is also asked directly, to set up
 * libraries, to see what was stored, or to act as somebody else. Indexing goes on in the
 * background, so the tests wait for a text, a node or a number of entries before they rely on a
 * run. Where a reload, a deletion or a change of library has to fall into the middle of some work,
 * a held request, an open file chooser or slow pictures make room for it.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createCanvas } from '@napi-rs/canvas';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { MAX_UPLOAD_BYTES } from '../server/shared/rules/limits.ts';
import { waitUntil } from '../testing/backend.ts';
import { openScreen, openWorkbench, type Workbench } from '../testing/browser.ts';

/** Waits while a run keeps it from being pressed. */
const press = (page: Page, name: string) =>
  page.getByRole('button', { name, exact: true, disabled: false }).last().press('Enter');
/**
 * The text may be a part of the name: "kettle" finds kettle.txt as well.
 */
const node = (page: Page, name: string) => page.locator('.node', { hasText: name });

/**
 * Answers the file chooser with files made from names and texts, without writing them to disk. It
 * returns once they are chosen, not once they are uploaded, so callers wait for a sign of that on
 * the page.
 */
async function upload(page: Page, files: Record<string, string>): Promise<void> {
  // The wait and the press start together, as the chooser is missed if nobody is waiting when it
  // opens.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), press(page, 'Upload Files')]);
  const chosen = Object.entries(files).map(([name, text]) => ({
    name,
    mimeType: 'text/plain',
    buffer: Buffer.from(text),
  }));
  await chooser.setFiles(chosen);
}

/**
 * Starts a run over the uploaded files and returns while it may still be going on; what shows its
 * end is up to the caller.
 */
async function index(page: Page, files: Record<string, string>): Promise<void> {
  await upload(page, files);
  await page.getByText('Files to index').waitFor();
  await press(page, 'Auto Index');
}

test('files are uploaded, indexed, joined across two runs and found', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  await openScreen(page, 'Library');
  await press(page, 'New Library');
  await page.getByLabel('Name', { exact: true }).fill('Tents');
  await press(page, 'Create');
  await page.getByText('No entries yet').waitFor();
  // An EPUB is turned down for its kind. The PDF below is of a kind that can be read, and is found
  // to be damaged only when that is tried.
  await upload(page, { 'book.epub': 'A book' });
  await page.getByText('Files of this kind can’t be read').waitFor();
  await index(page, { 'kettle.txt': 'A blue kettle', 'broken.pdf': 'no document' });
  await page.getByText('The file is damaged').waitFor();
  await index(page, { 'stove.txt': 'A gas stove' });
  await node(page, 'stove.txt').waitFor();

  await node(page, 'kettle.txt').click({ button: 'right' });
  await page.getByText('Connect to This Node').click();
  // After the choice in the first node's menu, a right click on another node joins the two.
  await node(page, 'stove.txt').click({ button: 'right' });
  const [library] = (await backend.json('/api/libraries')).libraries;
  const graph = () => backend.json(`/api/libraries/${library.id}/graph`);
  // The edge must be stored before the reload, which is to show that it comes back from the
  // backend.
  await waitUntil(async () => (await graph()).edges.some(({ type }: { type: string }) => type === 'manual'));

  await page.reload();
  await openScreen(page, 'Library');
  // Being attached is enough: Playwright takes an element with an empty box for hidden, and a
  // level or upright line can have one.
  await page.locator('.edge.manual').waitFor({ state: 'attached' });
  await node(page, 'broken.pdf').click();
  await page.getByText('The file is damaged').waitFor();
  await press(page, 'Close');
  await press(page, 'Search');
  await page.getByPlaceholder('What are you looking for?').fill('kettle');
  await page.keyboard.press('Enter');
  await page.locator('.hit', { hasText: 'A blue kettle' }).locator('mark', { hasText: 'kettle' }).waitFor();
  // The stove was indexed too and must not be among the hits.
  expect(await page.locator('.hit').count()).toBe(1);
  await page.locator('.hit').press('Enter');
  const [opened] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('link', { name: 'Open File' }).press('Enter'),
  ]);
  expect(opened.suggestedFilename()).toBe('kettle.txt');
});

test('files are dropped onto the library, and joined and opened in the drawing by keyboard alone', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const { id } = await backend.json('/api/libraries', { body: { name: 'Tents', description: '' } });
  // The DevTools protocol can drop a file by its path, as a drag from outside the browser does.
  // Such sessions exist in browsers built on Chromium.
  const input = await page.context().newCDPSession(page);
  const drop = async (place: string, path: string) => {
    // The drop goes to the middle of the text's box: with x = 100 and a width of 40 that is 120. A
    // text that isn't visible has no box, and the test fails here.
    const { x, y, width, height } = (await page.getByText(place).boundingBox())!;
    const data = { items: [], files: [path], dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await input.send('Input.dispatchDragEvent', { type, x: x + width / 2, y: y + height / 2, data });
  };

  await openScreen(page, 'Library');
  // The data directory serves as a folder that is sure to exist.
  await drop('Drop files here', backend.dataDir);
  await page.getByText('It is a folder').waitFor();
  for (const name of ['kettle', 'stove']) {
    const path = join(backend.dataDir, `${name}.txt`);
    writeFileSync(path, `A blue ${name}`);
    // The file is dropped on another part of the screen first, then where it belongs. The title
    // below must match one element, so a file listed twice would fail the test.
    await drop('Upload files, index them', path);
    await drop('Drop files here', path);
    await page.getByTitle(`${name}.txt`).waitFor();
    await press(page, 'Auto Index');
    await node(page, name).waitFor();
  }
  // A browser that deals with a dropped file itself may open it in a tab of its own, so a second
  // page would mean that the drop got past the screen.
  expect(page.context().pages()).toHaveLength(1);

  await node(page, 'kettle').focus();
  // The menu key opens the menu of the focused node and Enter takes an entry from it. The arrow
  // then moves on to the other node, and the second Enter joins them.
  await page.keyboard.press('ContextMenu');
  await page.keyboard.press('Enter');
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('Enter');
  await page.locator('.edge.manual').waitFor({ state: 'attached' });
  const { edges } = await backend.json(`/api/libraries/${id}/graph`);
  expect(edges).toMatchObject([{ type: 'manual' }]);
  await page.keyboard.press('Enter');
  await page.getByRole('dialog').waitFor();
  await page.keyboard.press('Escape');
  // Closing the dialog gives the focus back to the node it was opened from, so that the keyboard
  // user can go on from there.
  await node(page, 'stove').and(page.locator(':focus')).waitFor();
});

test('what waits and what is being read is there after a reload, and a file that is too large harms no other', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const { id } = await backend.json('/api/libraries', { body: { name: 'Tents' } });
  const open = async () => {
    await page.reload();
    await openScreen(page, 'Library');
  };
  const text = (name: string, content: string | Buffer) => ({
    name,
    mimeType: 'text/plain',
    buffer: Buffer.from(content),
  });
  // Reading them takes a while.
  const pictures = ['a.png', 'b.png', 'c.png', 'd.png', 'e.png', 'f.png'].map(name => {
    // Rows of text at y = 40, 80 and so on up to 880 make 22 lines in each picture, so that the
    // run is still busy when the page is reloaded.
    const canvas = createCanvas(1200, 900);
    const context = canvas.getContext('2d');
    context.fillStyle = 'white';
    context.fillRect(0, 0, 1200, 900);
    context.fillStyle = 'black';
    context.font = '30px sans-serif';
    for (let y = 40; y < 900; y += 40)
      context.fillText('Many words that take their time to be read here', 20, y);
    return { name, mimeType: 'image/png', buffer: canvas.toBuffer('image/png') };
  });
  await open();
  const others = Array.from({ length: 20 }, (_, at) =>
    text(`0-${at}.txt`, `The kettle of number ${at} is blue`),
  );
  // One byte above the limit is the smallest size that has to be refused.
  const film = text('film.txt', Buffer.alloc(MAX_UPLOAD_BYTES + 1, 'a'));
  // The film comes first in the selection, so its refusal must not stop the 26 files behind it.
  await page.locator('input[multiple]').setInputFiles([film, ...others, ...pictures]);
  await page.getByText('Larger than 20 MB').waitFor();
  await page.getByTitle('f.png').waitFor();
  await open();
  // Nothing has been indexed yet: the list of waiting files has to come from the backend, as the
  // page was loaded anew.
  await page.getByTitle('f.png').waitFor();
  await press(page, 'Auto Index');
  await page.getByText(/Reading .+\.(txt|png)/).waitFor();
  await open();
  // The pattern fits the pictures alone. A page that was loaded after the run began must still
  // show which file is being read.
  await page.getByText(/Reading [a-f].png/).waitFor();
  await node(page, '0-19.txt').waitFor();
  // 20 texts and 6 pictures make 26 entries; the film is not among them.
  await waitUntil(async () => (await backend.json(`/api/libraries/${id}/entries`)).total === 26, 60_000);
  await node(page, 'f.png').waitFor();
  await page.getByText('Files to index').waitFor({ state: 'detached' });
});

test('the user is asked before a page goes that is still uploading', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  await backend.json('/api/libraries', { body: { name: 'Tents' } });
  await openScreen(page, 'Library');
  const isHeld = Promise.withResolvers<void>();
  // The handler neither answers the request nor passes it on, so the upload stays under way until
  // the page goes.
  await page.route('**/upload', () => isHeld.resolve());
  await upload(page, { 'kettle.txt': 'A blue kettle' });
  await isHeld.promise;
  const asking = page.waitForEvent('dialog');
  // The reload isn't awaited yet, as it can't end before the question is answered.
  const reloading = page.reload();
  const question = await asking;
  expect(question.type()).toBe('beforeunload');
  await question.accept();
  await reloading;
});

test('who has files indexed before leaving, and goes elsewhere meanwhile, stays there', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  for (const name of ['Pots', 'Stoves', 'Tents']) await backend.json('/api/libraries', { body: { name } });
  const isRead = Promise.withResolvers<void>();
  // The request that starts the run is held until the user has gone on to a third library.
  await page.route('**/auto-index', async route => {
    await isRead.promise;
    await route.continue();
  });
  await openScreen(page, 'Library');
  await press(page, 'Tents');
  await upload(page, { 'kettle.txt': 'A blue kettle' });
  await page.getByText('Files to index').waitFor();
  await press(page, 'Stoves');
  // Leaving a library with files that wait brings up a question, and this answers it.
  await press(page, 'Index Now');
  // Pots is neither the library that is indexed nor the one the user was about to open, so a jump
  // to either of them would show.
  await press(page, 'Pots');
  const pots = page.getByRole('heading', { name: 'Pots' });
  await pots.waitFor();
  const answer = page.waitForResponse('**/auto-index');
  isRead.resolve();
  // The whole answer has to be in before the heading is checked, since its arrival is what could
  // take the user elsewhere.
  await (await answer).finished();
  await page.getByTitle('Library indexing in progress').waitFor({ state: 'detached' });
  expect(await pots.count()).toBe(1);
});

test('files that were indexed while another screen was open have places of their own in the drawing', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const { id } = await backend.json('/api/libraries', { body: { name: 'Tents' } });
  // Uploads one file per name past the page, starts a run and waits for its entries. The count is
  // the total of the library, not of this call: 1 for the kettle, then 3 with two more.
  const indexed = async (count: number, ...names: string[]) => {
    for (const name of names) {
      const form = new FormData();
      form.append('file', new Blob([`A blue ${name}`]), `${name}.txt`);
      await backend.json(`/api/libraries/${id}/upload`, { body: form });
    }
    await backend.json(`/api/libraries/${id}/auto-index`, { body: {} });
    await waitUntil(async () => (await backend.json(`/api/libraries/${id}/entries`)).total === count, 60_000);
  };
  await openScreen(page, 'Library');
  await indexed(1, 'kettle');
  await node(page, 'kettle').waitFor();
  await openScreen(page, 'Chat');
  // The page asks for the entries while the chat is open, so it knows of the new files before the
  // drawing is there again. The wait is set up ahead of the run so as not to miss that.
  const isTold = page.waitForResponse(
    async answer => answer.url().includes('/entries') && (await answer.json()).total === 3,
  );
  await indexed(3, 'stove', 'lamp');
  await isTold;
  // What is read once the run has ended would come in view.
  await page.waitForTimeout(2000);
  await openScreen(page, 'Library');
  await waitUntil(async () => {
    const places = await page
      .locator('.node')
      .evaluateAll(all => all.map(one => one.getAttribute('transform')));
    // A set drops duplicates, so 3 means that no two of the three nodes share a place.
    return new Set(places).size === 3;
  });
});

test('a library that others delete while it is open goes away with a word, and its files into no other', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  for (const name of ['Tents', 'Stoves']) await backend.json('/api/libraries', { body: { name } });
  const { libraries } = await backend.json('/api/libraries');
  await openScreen(page, 'Library');
  await press(page, 'Tents');
  // The wait begins before the deletion, as the message may not stay for long.
  const isTold = page.locator('.toast', { hasText: 'Library deleted' }).waitFor();
  // The chooser is opened while the library exists and answered after it has gone, so the files
  // are meant for a library that is no longer there.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), press(page, 'Upload Files')]);
  const { id } = libraries.find(({ name }: { name: string }) => name === 'Tents');
  await backend.request(`/api/libraries/${id}`, { method: 'DELETE' });
  await isTold;
  // What is read once the run has ended would come in view.
  await page.waitForTimeout(2000);
  await chooser.setFiles({ name: 'salaries.txt', mimeType: 'text/plain', buffer: Buffer.from('Ann 5000') });
  await page.getByText('Nothing was uploaded, as the library has been deleted').waitFor();
  const [other] = (await backend.json('/api/libraries')).libraries;
  // Stoves is the one library left. The file must not have ended up there just because it is what
  // remains.
  expect((await backend.json(`/api/libraries/${other.id}/waiting`)).files).toEqual([]);
});

test('a library goes to another workbench as a file, and comes back over the old one', async () => {
  await using first = await openWorkbench();
  await using second = await openWorkbench();
  const { id } = await first.backend.json('/api/libraries', { body: { name: 'Zelte 帐篷' } });
  // The file is put into the library's folder directly, without an upload, and the export has to
  // take it along.
  const raw = join(first.backend.dataDir, 'libraries', id, 'raw');
  mkdirSync(raw, { recursive: true });
  writeFileSync(join(raw, 'dome.txt'), 'A blue dome');
  for (const { page } of [first, second]) await openScreen(page, 'Library');

  // Exports the open library, saves the file under the name it was offered with, and returns its
  // path for bring.
  const take = async ({ page, backend }: Workbench) => {
    const [download] = await Promise.all([page.waitForEvent('download'), press(page, 'Export Library')]);
    const path = join(backend.dataDir, download.suggestedFilename());
    await download.saveAs(path);
    return path;
  };
  const bring = async ({ page }: Workbench, path: string) => {
    const [chooser] = await Promise.all([page.waitForEvent('filechooser'), press(page, 'Import Library')]);
    await chooser.setFiles(path);
  };
  await bring(second, await take(first));
  await second.page.getByText('Library "Zelte 帐篷" imported').waitFor();
  await node(second.page, 'dome.txt').waitFor();

  // This export holds the blue dome. The first workbench's copy turns red afterwards, so the text
  // tells which of the two is in place.
  const back = await take(second);
  writeFileSync(join(raw, 'dome.txt'), 'A red dome');
  await bring(first, back);
  await first.page.getByText('Overwrite it?').waitFor();
  await press(first.page, 'Cancel');
  // Until the user confirms, the import must leave the existing files as they are.
  expect(readFileSync(join(raw, 'dome.txt'), 'utf8')).toBe('A red dome');
  await bring(first, back);
  await press(first.page, 'Confirm');
  await first.page.getByText('Library "Zelte 帐篷" imported').waitFor();
  expect(readFileSync(join(raw, 'dome.txt'), 'utf8')).toBe('A blue dome');
});
