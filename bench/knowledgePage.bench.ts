/*
 * Measures in a real browser what a user of the knowledge pages waits for: the list of documents,
 * a typed letter in a short and a long document, and the graph of a library. The data goes in
 * through the backend or straight onto its disk, and the page is reloaded before the first
 * measurement. Each wait is reported beside a floor for it: the bare requests for the same data,
 * or the same keys typed into a plain editable element.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { openWorkbench } from '../testing/browser.ts';
import { median, report } from './measure.ts';

const DOCUMENTS = 2000;
const FILES = 3000;
const KEYS = 60;
const PARAGRAPH = '这是一段文字，with **bold** words. '.repeat(12);

await using workbench = await openWorkbench();
const { page, backend } = workbench;
const press = (name: string) => page.getByRole('button', { name, exact: true }).press('Enter');
const addDoc = (title: string, text: string) =>
  backend.json('/api/docs', { body: { title, content: `# ${title}\n\n${text}` } });
for (let at = 0; at < DOCUMENTS; at++) await addDoc(`Note ${at}`, 'A few words');
const lengths = [20_000, 200_000];
/**
 * PARAGRAPH has 28 * 12 = 336 characters, so 20,000 gives 60 paragraphs and 200,000 gives 595. The
 * real length is therefore only close to the one asked for.
 */
const paragraphs = (length: number) => Array<string>(Math.round(length / PARAGRAPH.length)).fill(PARAGRAPH);
for (const length of lengths) await addDoc(`Of ${length}`, paragraphs(length).join('\n\n'));

await page.reload();
const tree = await timed(() => backend.json('/api/docs'));
const shown = await timed(async () => {
  await press('Knowledge');
  await page.getByRole('button', { name: 'Note 0', exact: true }).waitFor();
});
report(`opening ${DOCUMENTS} documents, beside reading their names`, shown, tree, 'ms');

/**
 * Shares the browser context with the workbench, so both texts are typed in the same browser. The
 * asterisks of the Markdown stay literal here.
 */
const bare = await page.context().newPage();
for (const length of lengths) {
  const text = paragraphs(length).map(paragraph => `<p>${paragraph}</p>`);
  await bare.setContent(`<div contenteditable>${text.join('')}</div>`);
  const plain = await timeKeys(bare, bare.locator('div'));
  await page.getByPlaceholder('Full-text search...').fill(`Of ${length}`);
  await page
    .locator('.results')
    .getByRole('button', { name: `Of ${length}` })
    .first()
    .press('Enter');
  // The title of the second document doesn't occur in the first, so in the second round this holds
  // back the typing until the editor has changed its text.
  await page.locator('.ProseMirror').getByText(`Of ${length}`).waitFor();
  const ours = await timeKeys(page, page.locator('.ProseMirror'));
  report(`from a key to its frame in ${length} characters, beside a bare editable text`, ours, plain, 'ms');
}

const { id } = await backend.json('/api/libraries', { body: { name: 'Files', description: '' } });
const folder = join(backend.dataDir, 'libraries', id, 'raw', 'files');
mkdirSync(folder, { recursive: true });
for (let at = 0; at < FILES; at++)
  writeFileSync(join(folder, `${at}.txt`), `File ${at} about tents. `.repeat(8));
await backend.json(`/api/libraries/${id}/auto-index`, { method: 'POST' });
const read = await timed(async () => {
  await backend.json(`/api/libraries/${id}/graph`);
  await backend.json(`/api/libraries/${id}/entries`);
});
/**
 * The clock stops at the hundredth node, not when all the files are drawn.
 */
const drawn = await timed(async () => {
  await press('Library');
  await page.locator('.node').nth(99).waitFor();
});
report(`opening a library of ${FILES} files, beside reading it`, drawn, read, 'ms');
process.exit();

async function timed(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

/** Types into the middle of a text; answers how long a letter takes until it is painted. */
async function timeKeys(target: Page, text: Locator): Promise<number> {
  // Browsers hold back animation frames in a background tab, and the measurement below depends on
  // them.
  await target.bringToFront();
  await text.locator('p').nth(3).click();
  // Capturing on the document starts the clock before the editor's own handlers get the key. The
  // frame callback runs just before painting and the timeout inside it afterwards, so the time
  // includes the paint. The signal lets the listener be removed at the end; otherwise the next
  // text on the same page would record each key twice.
  await target.evaluate(`window.times = [];
    document.addEventListener('keydown', () => {
      const pressedAt = performance.now();
      requestAnimationFrame(() => setTimeout(() => times.push(performance.now() - pressedAt)));
    }, { capture: true, signal: (window.stopped = new AbortController()).signal })`);
  for (let at = 0; at < KEYS; at++) {
    // The pause gives a letter time to reach the screen before the next one is pressed.
    await target.keyboard.press('a');
    await target.waitForTimeout(40);
  }
  await target.evaluate('stopped.abort()');
  return median((await target.evaluate('times')) as number[]);
}
