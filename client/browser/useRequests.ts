/*
 * Carries out the agent's requests in the page of one chat's browser and sends the answers to the
 * backend. The store passes on only the id of a request; execute fetches the operation by it, lets
 * perform choose the way, and responds with a result or an error code, within a time limit.
 * Scripts for the page go through the desktop bridge, mostly by way of look, which prepares the
 * page first. The map of running requests is what ties cancelling, unmounting and the checks for
 * whether a request is over together.
 */
import { onBeforeUnmount, type Ref } from 'vue';
import { useI18n } from 'vue-i18n';
import type { ActRequest, BrowserOperation } from '../../server/shared/records/browser.ts';
import { isFailureCode, placeOf } from '../../server/shared/rules/browser.ts';
import {
  buildActionScript,
  buildReadScript,
  buildUploadAwareSnapshotScript,
  buildWaitScript,
  type SnapshotFilter,
  slide,
} from '../../server/shared/rules/pageControl/index.ts';
import { api } from '../shared/api/index.ts';
import { webPages } from '../shared/platform/desktopBridge.ts';
import { inTime, PageFailure, resultOf, type WebView } from '../shared/platform/webView.ts';
import { type ChatBrowser, useAgentBrowserStore } from '../shared/stores/agentBrowser.ts';
import { waitFor } from './waitFor.ts';

/** A little less than the backend waits, so that the agent hears the reason. */
const LOAD_MS = 14_000;
/**
 * Longer than LOAD_MS by half a second, so that a navigation can fail with its own message before
 * the general one about a silent page takes over.
 */
const ANSWER_MS = 14_500;
/**
 * Added to the time that a wait may take itself: one of 10000 ms is given up after 11000, which
 * leaves waitFor the time to tell that it has timed out.
 */
const WAIT_MARGIN_MS = 1000;

const READ_TOKEN = buildWaitScript({ condition: 'stability' });

interface WaitProbe {
  matched: boolean;
  token: string;
}

interface Page {
  view: Ref<WebView | null>;
  nextLoad: () => Promise<void>;
  tellReady: () => void;
  lookAround: <Seen>(work: () => Promise<Seen>) => Promise<Seen>;
  isLeaving: () => boolean;
  /** Whether the user sees it: nobody clicks and types unseen. */
  isSeen: () => boolean;
}

interface Circumstances {
  signal: AbortSignal;
  /** Whether nobody waits for the answer any more, or the page is the user's. */
  isOver: () => boolean;
}

/** Does in the page what agents ask for. */
export function useRequests(browser: Ref<ChatBrowser>, page: Page): void {
  const { view, nextLoad, tellReady, isSeen } = page;
  const { t } = useI18n();
  const store = useAgentBrowserStore();
  const { chatId } = browser.value;
  // By request id, from the start of execute until its end; cancelling and unmounting find the
  // controller here.
  const running = new Map<string, AbortController>();

  async function execute(reqId: string): Promise<void> {
    const stop = new AbortController();
    running.set(reqId, stop);
    // Whoever has asked has been answered by then.
    const isOver = () => stop.signal.aborted || !running.has(reqId) || browser.value.takeover || !view.value;
    try {
      if (isOver()) return;
      const operation = await api.agentBrowserOperation(chatId, reqId);
      // Fetching takes time, in which the request may have been cancelled, the page taken over or
      // the view removed.
      if (isOver()) return;
      const patience = operation.kind === 'wait' ? operation.timeout_ms + WAIT_MARGIN_MS : ANSWER_MS;
      const answer = await inTime(
        perform(reqId, operation, { signal: stop.signal, isOver }),
        patience,
        silence,
      ).then(
        result => ({ ok: true, result }),
        (error: PageFailure) => ({ ok: false, error: error.message, errorCode: codeOf(error) }),
      );
      // Asks for the abort alone, not isOver: a request during which the user took the page over
      // still gets its answer.
      if (!stop.signal.aborted) await api.agentBrowserRespond(chatId, { reqId, ...answer });
    } catch (error) {
      console.warn('[Browser] A request was given up:', (error as Error).message);
    } finally {
      // A perform that ran out of time is not stopped by that. With its entry gone, isOver turns
      // true, and a slide that still runs can learn of it.
      running.delete(reqId);
    }
  }

  /** Why a page doesn't answer. */
  const silence = () => {
    const [code, text] = page.isLeaving() ? ['PAGE_LOADING', 'pageLoading'] : ['PAGE_BUSY', 'pageBusy'];
    return new PageFailure(code!, t(`chat.browser.${text}`));
  };

  const takeSnapshot = (reqId: string) =>
    page.lookAround(async () => {
      // Asked for anew, it is about the page that is there now.
      const filter = (await api.agentBrowserOperation(chatId, reqId)) as SnapshotFilter;
      // Read only now, since another view may have taken the place of the former while lookAround
      // waited.
      const shown = view.value!;
      const seen = await look<object>(shown.getWebContentsId(), buildUploadAwareSnapshotScript(filter, true));
      // The page may say that it is another one.
      return { ...seen, url: placeOf(shown.getURL()) };
    });

  async function perform(
    reqId: string,
    operation: BrowserOperation,
    circumstances: Circumstances,
  ): Promise<unknown> {
    // Can't be null: execute has asked isOver just before, with no await in between.
    const shown = view.value!;
    const guestId = shown.getWebContentsId();
    switch (operation.kind) {
      case 'snapshot':
        return takeSnapshot(reqId);
      case 'read':
        return look(guestId, buildReadScript(operation));
      case 'wait':
        return waitFor(operation, circumstances.signal, {
          // Goes through run, so reading the token skips the preparation that look makes before
          // its script.
          readToken: async () => (await run<WaitProbe>(guestId, READ_TOKEN)).token,
          look: async () => (await look<WaitProbe>(guestId, buildWaitScript(operation))).matched,
        });
      case 'act':
        return act(shown, operation.action, circumstances);
    }
  }

  const run = async <Value>(guestId: number, script: string) =>
    resultOf(await webPages!.runAgentBrowserScript<Value>(chatId, guestId, script));
  async function look<Value>(guestId: number, script: string): Promise<Value> {
    resultOf(await webPages!.prepareAgentBrowser(chatId, guestId));
    return run(guestId, script);
  }

  async function act(
    shown: WebView,
    action: ActRequest,
    { signal, isOver }: Circumstances,
  ): Promise<unknown> {
    const guestId = shown.getWebContentsId();
    switch (action.action) {
      case 'upload':
        return resultOf(await webPages!.uploadAgentBrowserFiles(chatId, guestId, action));
      case 'click':
      case 'type':
      case 'enter':
        // Holds for these three actions alone; scrolling, navigating and uploading also work while
        // the page is out of sight.
        if (!isSeen()) throw new PageFailure('BROWSER_NOT_ACTIVE', t('chat.browser.backgroundActionBlocked'));
        return press(guestId, action, isOver);
      case 'scroll':
        return look(guestId, buildActionScript(action));
      case 'navigate':
        return navigate(shown, action, signal);
    }
  }

  async function press(guestId: number, action: ActRequest, isOver: () => boolean): Promise<object> {
    const result = resultOf(await webPages!.actAgentBrowser(chatId, guestId, action));
    // For a slider the call doesn't finish the work but returns a result marked with isSlider, and
    // slide does the rest with scripts of its own.
    if (!('isSlider' in result)) return result;
    // That takes a while, in which the user may want the page.
    const { fault } = await slide(script => run(guestId, script), action, isOver);
    if (fault) throw new PageFailure('TYPE_NOT_APPLIED', fault);
    return { done: true };
  }

  async function navigate(shown: WebView, action: ActRequest, signal: AbortSignal): Promise<unknown> {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    // Asked for before the script runs, or a load that ends quickly would be missed and the
    // navigation would wait until its timeout.
    nextLoad().then(resolve, reject);
    const timer = setTimeout(() => reject(new Error(t('chat.browser.loadTimeout'))), LOAD_MS);
    // Resolves rather than rejects, as nobody needs a reason: execute sends no answer once the
    // signal is aborted.
    signal.addEventListener('abort', () => {
      shown.stop();
      resolve();
    });
    try {
      const result = await run(shown.getWebContentsId(), buildActionScript(action));
      await promise;
      return result;
    } finally {
      clearTimeout(timer);
    }
  }

  /** After a loss of the connection the backend may be another one, which knows of no page. */
  async function tellAgain(): Promise<void> {
    // A page that is still loading is left out, because it is told anyway when it becomes ready.
    if (!browser.value.loading) tellReady();
    if (browser.value.takeover) await store.setTakeover(chatId, true).catch(() => {});
  }

  const unregister = store.registerHost(chatId, {
    execute: reqId => void execute(reqId),
    cancel: reqId => running.get(reqId)?.abort(),
    tellAgain: () => void tellAgain(),
  });
  // Unregistering comes first, so that no new request arrives while the running ones are aborted.
  onBeforeUnmount(() => {
    unregister();
    for (const stop of running.values()) stop.abort();
  });
}

/**
 * An error without a known code, such as the plain one for a load timeout in navigate, reaches the
 * backend as EXECUTION_FAILED.
 */
const codeOf = ({ code }: Partial<PageFailure>) => (isFailureCode(code) ? code : 'EXECUTION_FAILED');
