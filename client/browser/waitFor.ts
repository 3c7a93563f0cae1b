import type { WaitRequest } from '../../server/shared/records/browser.ts';

const PAUSE_MS = 200;
/** Some changes of a page can't be told by its token, such as the end of a movement. */
const LOOK_AGAIN_MS = 1000;
/** A look at a large page stops it for a moment: it gets this many times as long to itself before the next one. */
const REST = { changed: 2, same: 10 };
/** What the view says of a page that is just being replaced. */
const BETWEEN_PAGES = /destroyed|navigation|frame|loading/i;

interface WatchedPage {
  /** Stays the same as long as the page does, and costs nothing. */
  readToken: () => Promise<string>;
  /** Whether what is waited for is there. */
  look: () => Promise<boolean>;
}

export interface WaitResult {
  matched: boolean;
  timed_out: boolean;
}

/** Waits until a page is as it should be; a time-out is an answer too. */
export async function waitFor(
  { condition, timeout_ms, stable_ms }: WaitRequest,
  signal: AbortSignal,
  page: WatchedPage,
): Promise<WaitResult> {
  const deadline = Date.now() + timeout_ms;
  let known = { token: '', since: 0 };
  let lastLook = { end: 0, took: 0 };

  async function test(): Promise<boolean> {
    const token = await page.readToken();
    const now = Date.now();
    const isNew = token !== known.token;
    if (isNew) known = { token, since: now };
    if (condition === 'stability') return token.endsWith('|complete') && now - known.since >= stable_ms;
    const rest =
      known.since > lastLook.end
        ? lastLook.took * REST.changed
        : Math.max(LOOK_AGAIN_MS, lastLook.took * REST.same);
    if (now < lastLook.end + rest) return false;
    const isThere = await page.look();
    lastLook = { end: Date.now(), took: Date.now() - now };
    return isThere;
  }

  while (!signal.aborted && Date.now() < deadline) {
    try {
      if (await test()) return { matched: true, timed_out: false };
    } catch (error) {
      if (!BETWEEN_PAGES.test((error as Error).message)) throw error;
    }
    await new Promise(done => setTimeout(done, PAUSE_MS));
  }
  return { matched: false, timed_out: true };
}
