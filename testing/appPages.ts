import { join } from 'node:path';
import type { Frame, FrameLocator, Page } from 'playwright-core';

interface AppPageOptions {
  /** The address of a page that isn't composed. */
  page?: string;
  /** What the host says of itself, where that matters. */
  init?: object;
}

/** Shows the page of an app in a frame that gives it what it asks for; `url` is the backend's. */
export async function showAppPage(
  page: Page,
  url: string,
  appId: string,
  options: AppPageOptions = {},
): Promise<Frame> {
  const host = `${url}/app-host`;
  await page.route(`${host}?*`, route => route.fulfill({ path: join(import.meta.dirname, 'appHost.html') }));
  const query = new URLSearchParams({ app: appId, init: JSON.stringify(options.init ?? {}) });
  if (options.page) query.set('page', options.page);
  await page.goto(`${host}?${query}`);
  // Held up by the test driver, an upload would be kept in memory.
  await page.unroute(`${host}?*`);
  const element = await page.frameLocator('iframe').locator('iframe').elementHandle();
  return (await element!.contentFrame())!;
}

/** The page of the app that the workbench shows, in the frame that keeps it at its place. */
export const shownApp = (page: Page): FrameLocator =>
  page.frameLocator('[data-mini-app] iframe').frameLocator('iframe');

/** Hears pages out in no time, where a test is about something else. */
export const hearOutSoon = (page: Page): Promise<void> =>
  page.evaluate(`{
    const later = window.setTimeout;
    window.setTimeout = (work, ms) => later(work, ms > 5000 && ms < 5500 ? 300 : ms);
  }`);
