import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright-core';
import { type BackendOptions, startBackend, type TestBackend } from './backend.ts';
import { findChromium } from './desktop/chromium.ts';
import { hearLate } from './lateAnswers.ts';

export interface Workbench {
  backend: TestBackend;
  page: Page;
  /** What went wrong in the page: uncaught errors and console errors. */
  problems: string[];
  [Symbol.asyncDispose]: () => Promise<void>;
}

/** One for all tests of a file, each with a profile of its own; it ends with the process. */
let shared: Promise<Browser> | undefined;

/** Opens the built page of a fresh backend in a real browser. */
export async function openWorkbench(
  options: BackendOptions & { browser?: BrowserContextOptions } = {},
): Promise<Workbench> {
  const backend = await startBackend(options);
  shared ??= launchBrowser();
  const context = await (await shared).newContext({
    viewport: { width: 1280, height: 800 },
    locale: 'en-US',
    ...options.browser,
  });
  // The machine may be busy with other tests.
  context.setDefaultTimeout(60_000);
  await hearLate(context);
  const page = await context.newPage();
  const problems: string[] = [];
  page.on('pageerror', error => problems.push(String(error)));
  page.on('console', message => {
    if (message.type() === 'error') problems.push(message.text());
  });
  await page.goto(backend.url);
  return {
    backend,
    page,
    problems,
    [Symbol.asyncDispose]: async () => {
      await context.close();
      await backend[Symbol.asyncDispose]();
    },
  };
}

/** By the title, as the name of a screen's button also tells what waits there: "Chat 3". */
export function openScreen(page: Page, title: string): Promise<void> {
  return page.getByRole('navigation').getByTitle(title, { exact: true }).press('Enter');
}

/** Types as somebody who looks at their paper: `⇥` is the Tab key, and `⏎` Enter. */
export async function typeBlindly(page: Page, text: string): Promise<void> {
  for (const sign of text) {
    await page.keyboard.press({ '⇥': 'Tab', '⏎': 'Enter', ' ': 'Space' }[sign] ?? sign, { delay: 10 });
  }
}

export function launchBrowser(): Promise<Browser> {
  const executablePath = findChromium();
  if (!executablePath) throw new Error('Chromium is not installed; "npm test" says how to get it.');
  return chromium.launch({ executablePath });
}
