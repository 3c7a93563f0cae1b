import type { Browser, Page } from 'playwright-core';
import { executeAction, uploadFiles } from '../desktop/browser/actions.ts';
import { prepareComposedPage } from '../desktop/browser/closedRoots.ts';
import type { Send } from '../desktop/browser/debugging.ts';
import type { ActRequest, PageSnapshot } from '../server/shared/records/browser.ts';
import { buildUploadAwareSnapshotScript } from '../server/shared/rules/pageControl/index.ts';

/** A page that is looked at and operated as the shell does it. */
export async function openControlledPage(browser: Browser, html: string) {
  const page = await browser.newPage();
  await page.setContent(html);
  const session = await page.context().newCDPSession(page);
  const send = session.send.bind(session) as Send;
  let latest: PageSnapshot;
  const look = async (filter = {}) => {
    await prepareComposedPage(send);
    latest = await run<PageSnapshot>(page, buildUploadAwareSnapshotScript(filter));
    return latest;
  };
  const find = (text: string) => latest.elements.find(element => element.text === text)!;
  const act = (action: ActRequest['action'], text: string, more: Partial<ActRequest> = {}) => {
    const { i, fingerprint } = find(text);
    const request = { action, index: i, expectedFingerprint: fingerprint, ...more };
    return action === 'upload' ? uploadFiles(send, request) : executeAction(send, request);
  };
  return { page, look, find, act, send, [Symbol.asyncDispose]: () => page.close() };
}

/** Runs a page-control script. */
export async function run<Value>(page: Page, script: string): Promise<Value> {
  const { value, error } = await page.evaluate<any>(script);
  if (error) throw Object.assign(new Error(error.message), error);
  return value;
}
