/*
 * Measures how soon the start page shows its first content, newly opened and opened again, and how
 * large the files are that it loads first. A line of plain text from the same server, opened in
 * the same browser, shows how much of that time belongs to neither the page nor its scripts.
 * Afterwards one page is left alone for 25 seconds, and a long task in that time sets the exit
 * code to 1, so the run can serve as a check.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import type { Browser } from 'playwright-core';
import { startBackend } from '../testing/backend.ts';
import { launchBrowser } from '../testing/browser.ts';

const ROUNDS = 15;
const IDLE_MS = 25_000;
const IDLE_LIMIT_MS = 50;
const dist = join(import.meta.dirname, '..', 'client', 'dist');

await using backend = await startBackend();
const browser = await launchBrowser();
const times = { page: [] as number[], again: [] as number[], empty: [] as number[] };
for (let round = 0; round < ROUNDS; round++) {
  times.empty.push((await firstFrames(browser, `${backend.url}/health`)).first);
  const { first, again } = await firstFrames(browser, backend.url);
  times.page.push(first);
  times.again.push(again);
}
const longest = await longestIdleTask(browser, backend.url);
await browser.close();

console.log(
  `from the address to the first usable frame: ${median(times.page)} ms, opened again ${median(times.again)} ms`,
);
console.log(`a line of plain text from the same server: ${median(times.empty)} ms`);
const { files, bytes, packed } = firstBundle();
console.log(`first bundle: ${files} files, ${kilobytes(bytes)} (${kilobytes(packed)} compressed)`);
console.log(
  `longest task in ${IDLE_MS / 1000} idle seconds: ${longest ? `${longest} ms` : `under ${IDLE_LIMIT_MS} ms`}`,
);
if (longest) process.exitCode = 1;

/** The page draws nothing before it can be used, so its first frame with content is the first usable one. */
async function firstFrames(browser: Browser, address: string): Promise<{ first: number; again: number }> {
  // A new context starts with an empty cache, so `first` loads everything; `again` uses the same
  // context and can take files from the cache.
  const context = await browser.newContext({ viewport: { width: 1280, height: 800 } });
  const page = await context.newPage();
  const open = async () => {
    await page.goto(address);
    // The paint may be over before this runs; `buffered` delivers it all the same. `startTime`
    // counts from the start of the navigation, so the time of the evaluation itself doesn't enter.
    return page.evaluate<number>(`new Promise(resolve =>
      new PerformanceObserver(list => resolve(list.getEntriesByName('first-contentful-paint')[0].startTime))
        .observe({ type: 'paint', buffered: true }))`);
  };
  const first = await open();
  const again = await open();
  await context.close();
  return { first, again };
}

/** Browsers report the tasks that take longer than 50 ms; 0 when there was none. */
async function longestIdleTask(browser: Browser, address: string): Promise<number> {
  const page = await browser.newPage();
  await page.goto(address);
  // Lets the page finish loading. The observer below isn't buffered, so tasks from before it are
  // left out.
  await page.waitForTimeout(2000);
  // `longest` is assigned without a declaration and so becomes a global of the page, where the
  // later `evaluate` finds it.
  await page.evaluate(`longest = 0;
    new PerformanceObserver(list => { for (const task of list.getEntries()) longest = Math.max(longest, task.duration); })
      .observe({ type: 'longtask' })`);
  await page.waitForTimeout(IDLE_MS);
  return page.evaluate<number>('longest');
}

/** Everything that the start page asks for before it can draw. */
function firstBundle(): { files: number; bytes: number; packed: number } {
  const start = readFileSync(join(dist, 'index.html'), 'utf8');
  // Takes only paths under `/assets/`. `join` treats their leading slash as part of a relative
  // path, so they end up below `dist`, which must have been built.
  const assets = [...start.matchAll(/(?:src|href)="(\/assets\/[^"]+)"/g)].map(([, path = '']) => path);
  const contents = assets.map(path => readFileSync(join(dist, path)));
  const total = (sizes: number[]) => sizes.reduce((sum, size) => sum + size, 0);
  // `packed` adds up files compressed one by one, not the size of one common archive.
  return {
    files: assets.length,
    bytes: total(contents.map(content => content.length)),
    packed: total(contents.map(content => gzipSync(content).length)),
  };
}

function median(values: number[]): number {
  // Sorts the caller's array in place. 15 values give the one at index 7; an even number gives the
  // upper of the middle two, so 1, 2, 3, 4 yields 3; an empty list gives 0.
  return Math.round(values.sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0);
}

function kilobytes(bytes: number): string {
  return `${Math.round(bytes / 1000)} kB`;
}
