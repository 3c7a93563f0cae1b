import { onBeforeUnmount, type Ref } from 'vue';
import { useI18n } from 'vue-i18n';
import type { ActRequest, BrowserOperation } from '../../server/shared/records/browser.ts';
import { isFailureCode } from '../../server/shared/rules/browser.ts';
import {
  buildActionScript,
  buildReadScript,
  buildUploadAwareSnapshotScript,
  buildWaitScript,
} from '../../server/shared/rules/pageControl/index.ts';
import { api } from '../shared/api/index.ts';
import { webPages } from '../shared/desktopBridge.ts';
import { type ChatBrowser, useAgentBrowserStore } from '../shared/stores/agentBrowser.ts';
import { PageFailure, resultOf, type WebView } from '../shared/webView.ts';
import { waitFor } from './waitFor.ts';

/** A little less than the backend waits, so that the agent hears the reason. */
const LOAD_MS = 14_000;

const READ_TOKEN = buildWaitScript({ condition: 'stability' });

interface WaitProbe {
  matched: boolean;
  token: string;
}

interface Page {
  view: Ref<WebView | null>;
  nextLoad: () => Promise<void>;
  tellReady: () => void;
  /** Whether the user sees it: nobody clicks and types unseen. */
  isSeen: () => boolean;
}

/** Does in the page what agents ask for. */
export function useRequests(browser: Ref<ChatBrowser>, { view, nextLoad, tellReady, isSeen }: Page): void {
  const { t } = useI18n();
  const store = useAgentBrowserStore();
  const { chatId } = browser.value;
  const running = new Map<string, AbortController>();

  async function execute(reqId: string): Promise<void> {
    const stop = new AbortController();
    running.set(reqId, stop);
    // Whoever has asked has been answered by then.
    const isOver = () => stop.signal.aborted || browser.value.takeover || !view.value;
    try {
      if (isOver()) return;
      const operation = await api.agentBrowserOperation(chatId, reqId);
      if (isOver()) return;
      const answer = await perform(view.value!, operation, stop.signal).then(
        result => ({ ok: true, result }),
        (error: PageFailure) => ({ ok: false, error: error.message, errorCode: codeOf(error) }),
      );
      if (!stop.signal.aborted) await api.agentBrowserRespond(chatId, { reqId, ...answer });
    } catch (error) {
      console.warn('[Browser] A request was given up:', (error as Error).message);
    } finally {
      running.delete(reqId);
    }
  }

  async function perform(page: WebView, operation: BrowserOperation, signal: AbortSignal): Promise<unknown> {
    const guestId = page.getWebContentsId();
    switch (operation.kind) {
      case 'snapshot':
        return look(guestId, buildUploadAwareSnapshotScript(operation));
      case 'read':
        return look(guestId, buildReadScript(operation));
      case 'wait':
        return waitFor(operation, signal, {
          readToken: async () => (await run<WaitProbe>(guestId, READ_TOKEN)).token,
          look: async () => (await look<WaitProbe>(guestId, buildWaitScript(operation))).matched,
        });
      case 'act':
        return act(page, operation.action, signal);
    }
  }

  const run = async <Value>(guestId: number, script: string) =>
    resultOf(await webPages!.runAgentBrowserScript<Value>(chatId, guestId, script));
  async function look<Value>(guestId: number, script: string): Promise<Value> {
    resultOf(await webPages!.prepareAgentBrowser(chatId, guestId));
    return run(guestId, script);
  }

  async function act(page: WebView, action: ActRequest, signal: AbortSignal): Promise<unknown> {
    const guestId = page.getWebContentsId();
    switch (action.action) {
      case 'upload':
        return resultOf(await webPages!.uploadAgentBrowserFiles(chatId, guestId, action));
      case 'click':
      case 'type':
      case 'enter':
        if (!isSeen()) throw new PageFailure('BROWSER_NOT_ACTIVE', t('chat.browser.backgroundActionBlocked'));
        return resultOf(await webPages!.actAgentBrowser(chatId, guestId, action));
      case 'scroll':
        return look(guestId, buildActionScript(action));
      case 'navigate':
        return navigate(page, action, signal);
    }
  }

  async function navigate(page: WebView, action: ActRequest, signal: AbortSignal): Promise<unknown> {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    nextLoad().then(resolve, reject);
    const timer = setTimeout(() => reject(new Error(t('chat.browser.loadTimeout'))), LOAD_MS);
    signal.addEventListener('abort', () => {
      page.stop();
      resolve();
    });
    try {
      const result = await run(page.getWebContentsId(), buildActionScript(action));
      await promise;
      return result;
    } finally {
      clearTimeout(timer);
    }
  }

  /** After a loss of the connection the backend may be another one, which knows of no page. */
  async function tellAgain(): Promise<void> {
    if (!browser.value.loading) tellReady();
    if (browser.value.takeover) await store.setTakeover(chatId, true).catch(() => {});
  }

  const unregister = store.registerHost(chatId, {
    execute: reqId => void execute(reqId),
    cancel: reqId => running.get(reqId)?.abort(),
    tellAgain: () => void tellAgain(),
  });
  onBeforeUnmount(() => {
    unregister();
    for (const stop of running.values()) stop.abort();
  });
}

const codeOf = ({ code }: Partial<PageFailure>) => (isFailureCode(code) ? code : 'EXECUTION_FAILED');
