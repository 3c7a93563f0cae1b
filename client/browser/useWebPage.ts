import { onBeforeUnmount, onMounted, type Ref, shallowRef, watch } from 'vue';
import { useI18n } from 'vue-i18n';
import { chatPartition, normalizePageUrl } from '../../server/shared/rules/browser.ts';
import { api } from '../shared/api/index.ts';
import { webPages } from '../shared/platform/desktopBridge.ts';
import {
  createWebView,
  inTime,
  LOAD_ABORTED,
  type OnView,
  READY_MS,
  type ViewEvent,
  type WebView,
  watchArrivals,
} from '../shared/platform/webView.ts';
import { type ChatBrowser, useAgentBrowserStore } from '../shared/stores/agentBrowser.ts';

const BLANK = 'about:blank';
/** How long another page may take to come in place of the one that was given up. */
const OTHER_PAGE_MS = 1000;
/** A page that gives no sign of life for so long can't be left. */
const STUCK_MS = 5000;
/** Any page can do this. */
const SIGN_OF_LIFE = '({ value: true })';

/** A page that the agent waits for. */
interface Navigation {
  id: string;
  state: 'fetched' | 'loading' | 'shown';
}

/** The web page in the window of a chat's browser, and what the backend hears of it. */
export function useWebPage(browser: Ref<ChatBrowser>, place: Ref<HTMLElement | null>) {
  const { t } = useI18n();
  const store = useAgentBrowserStore();
  const { chatId } = browser.value;
  const view = shallowRef<WebView | null>(null);
  /** Before that, the methods of the view fail. */
  let isUp = Promise.withResolvers<void>();
  /** Before that, the backend knows of no browser that could be taken over. */
  const isTold = Promise.withResolvers<void>();
  let pending: Navigation | null = null;
  let hasFailed = false;
  let readyTimer: ReturnType<typeof setTimeout> | undefined;
  const loads = new Set<PromiseWithResolvers<void>>();
  const arrivals = watchArrivals();
  let lastLoad = '';
  /** The backend has heard that the page is another one. */
  let isInvalidated: Promise<unknown> = Promise.resolve();

  const fail = (error: unknown) => {
    const message = error instanceof Error ? error.message : String(error);
    // An older notice would lie over it.
    Object.assign(browser.value, { loading: false, notice: null, error: message });
  };

  onMounted(async () => {
    const partition = chatPartition(await sha256(chatId));
    // The window may have gone meanwhile.
    if (!place.value) return;
    const { navigationId, url } = browser.value;
    show(createWebView(partition, (!navigationId && url) || BLANK));
  });
  watch([view, () => browser.value.navigationId], ([shown, id]) => {
    if (shown && id && id !== pending?.id) void takeNavigation(id);
  });
  onBeforeUnmount(() => {
    clearTimeout(readyTimer);
    void api.agentBrowserDisconnect(chatId).catch(() => {});
  });

  function show(element: WebView): void {
    isUp = Promise.withResolvers();
    follow(element);
    view.value?.remove();
    place.value!.append(element);
    view.value = element;
  }

  function follow(element: WebView): void {
    const on: OnView = (name, listener) =>
      element.addEventListener(name, event => element === view.value && listener(event as ViewEvent));
    arrivals.follow(on);
    on('dom-ready', () => {
      isUp.resolve();
      clearTimeout(readyTimer);
      readyTimer = setTimeout(noteReady, READY_MS);
    });
    void isUp.promise
      .then(() => webPages?.registerAgentBrowser(chatId, element.getWebContentsId()))
      .catch(fail);
    on('did-start-loading', () => {
      hasFailed = false;
      Object.assign(browser.value, { loading: true, error: '' });
    });
    on('did-fail-load', ({ isMainFrame, errorCode, errorDescription }) => {
      if (isMainFrame && errorCode !== LOAD_ABORTED) noteFailure(errorDescription);
    });
    on('did-navigate', ({ url }) => {
      store.leavePage(chatId);
      noteAddress(url);
    });
    on('did-navigate-in-page', ({ url, isMainFrame }) => {
      if (!isMainFrame) return;
      noteAddress(url);
      settleLoads(load => load.resolve());
      tellReady();
    });
    on('did-stop-loading', noteReady);
    on('render-process-gone', () => {
      fail(t('chat.browser.rendererLost'));
      void api.agentBrowserDisconnect(chatId).catch(() => {});
    });
  }

  function noteAddress(url: string): void {
    if (pending?.state === 'loading') pending.state = 'shown';
    store.updatePage(chatId, { url });
    isInvalidated = api.agentBrowserInvalidate(chatId, t('chat.browser.pageChanged')).catch(() => {});
  }

  /** The engine knows its reasons by names that few users do. */
  function noteFailure(name = ''): void {
    const text = t('chat.browser.loadFailed');
    const reason = name || text;
    hasFailed = true;
    clearTimeout(readyTimer);
    fail(name ? `${text} · ${name}` : text);
    settleLoads(load => load.reject(new Error(reason)));
    if (!pending || pending.state === 'fetched') return;
    const navigationId = pending.id;
    pending = null;
    report({ url: '', navigationId, manual: false, error: reason });
  }

  function noteReady(): void {
    clearTimeout(readyTimer);
    // What stands there after a failure is the engine's own page about it.
    if (hasFailed || !view.value) return;
    const url = view.value.getURL() || browser.value.url;
    Object.assign(browser.value, { loading: false, error: '' });
    store.updatePage(chatId, { url, title: view.value.getTitle() });
    settleLoads(load => load.resolve());
    tellReady();
  }

  /** A page that the agent doesn't wait for is told as one that somebody has gone to. */
  function tellReady(): void {
    if (pending && pending.state !== 'shown') return;
    const navigationId = pending?.id ?? '';
    pending = null;
    report({ url: normalizePageUrl(view.value?.getURL()), navigationId, manual: !navigationId });
  }

  const report = (page: Parameters<typeof api.agentBrowserReady>[1]) =>
    void api.agentBrowserReady(chatId, page).catch(fail).finally(isTold.resolve);

  function settleLoads(settle: (load: PromiseWithResolvers<void>) => void): void {
    for (const load of loads) settle(load);
    loads.clear();
  }

  /** Settles when the next page can be used, or can't be loaded. */
  function nextLoad(): Promise<void> {
    const load = Promise.withResolvers<void>();
    // Whoever has asked may have given up by then.
    load.promise.catch(() => {});
    loads.add(load);
    return load.promise;
  }

  /** Opens the page that the agent has asked for, unless it has asked for another one since. */
  async function takeNavigation(id: string): Promise<void> {
    const own: Navigation = { id, state: 'fetched' };
    pending = own;
    const isCurrent = () => pending === own;
    try {
      const { url } = await api.agentBrowserTakeNavigation(chatId, id);
      await isUp.promise;
      if (!isCurrent()) return;
      own.state = 'loading';
      await load(url);
    } catch (error) {
      if (!isCurrent()) return;
      pending = null;
      fail(error);
    }
  }

  /** Opens the page that the user has asked for. */
  async function go(url: string): Promise<void> {
    pending = null;
    // It stays there to be corrected if it can't be loaded.
    Object.assign(browser.value, { navigationId: '', url: normalizePageUrl(url), error: '', loading: true });
    await isUp.promise;
    await load(url);
  }

  async function load(url: string): Promise<void> {
    const own = pending;
    const shown = view.value;
    if (!shown) return;
    lastLoad = url;
    // A page that computes without end, or waits for an answer, can't be left: a new view takes its place.
    const isStuck = !(await givesSign(shown));
    if (lastLoad !== url || own !== pending || shown !== view.value) return;
    if (isStuck) {
      show(createWebView(shown.getAttribute('partition')!, url));
      return;
    }
    try {
      await shown.loadURL(url);
    } catch {
      // An event has told why; but for a load that was given up, such as a download, there is no page to tell of.
      await new Promise(done => setTimeout(done, OTHER_PAGE_MS));
      if (own && own === pending && own.state === 'loading') noteFailure();
    }
  }

  function givesSign(shown: WebView): Promise<boolean> {
    // On its way to another page, it would say nothing.
    if (arrivals.isLeaving()) shown.stop();
    const sign = webPages!.runAgentBrowserScript(chatId, shown.getWebContentsId(), SIGN_OF_LIFE);
    // Also a failure is one.
    const answer = sign.catch(() => {});
    return inTime(answer, STUCK_MS, () => new Error('stuck')).then(
      () => true,
      () => false,
    );
  }

  /** Looks at the page to which the last one leads, once the backend knows of it. */
  const lookAround = <Seen>(work: () => Promise<Seen>): Promise<Seen> =>
    arrivals.look(async () => {
      await isInvalidated;
      return work();
    });

  return { view, isTold: isTold.promise, go, nextLoad, tellReady, lookAround, isLeaving: arrivals.isLeaving };
}

async function sha256(text: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text));
  return Array.from(new Uint8Array(digest), byte => byte.toString(16).padStart(2, '0')).join('');
}
