import { defineStore } from 'pinia';
import { computed, ref, shallowReactive, shallowRef } from 'vue';
import type { BrowserConfirmation } from '../../../server/shared/records/browser.ts';
import { canHaveBrowser, normalizePageUrl } from '../../../server/shared/rules/browser.ts';
import { api, RequestError } from '../api/index.ts';
import { liveConnection } from '../live/liveConnection.ts';
import { sseBus } from '../live/liveEvents.ts';
import { type WebPageNotice, type WebPageQuestion, webPages } from '../platform/desktopBridge.ts';
import { readStored, writeEntry } from '../platform/storage.ts';

/** What each browser showed last, without what may be secret in an address. */
const PAGES_KEY = 'vantrel.agentBrowser.pages';
const LONGEST_TITLE = 200;
const QUESTION_MS = 60_000;

/** The browser beside a chat. */
export interface ChatBrowser {
  chatId: string;
  visible: boolean;
  minimized: boolean;
  fullscreen: boolean;
  /** The user controls the page. */
  takeover: boolean;
  url: string;
  title: string;
  loading: boolean;
  error: string;
  notice: { code: string; permission: string } | null;
  /** The page that the agent has asked for last. */
  navigationId: string;
  /** In pixels. Without a place it stands above the composer, on the right. */
  geometry: { place: { x: number; y: number } | null; width: number; height: number };
}

/** The window of a browser, which does what agents ask for. */
export interface BrowserHost {
  execute: (reqId: string) => void;
  cancel: (reqId: string) => void;
  /** The backend may have forgotten what it knew of the page. */
  tellAgain: () => void;
}

export const useAgentBrowserStore = defineStore('agentBrowser', () => {
  const sessions = ref(new Map<string, ChatBrowser>());
  /** What agents want to do, and what their pages ask for, until the user has decided; the oldest first. */
  const confirmations = shallowReactive(new Map<string, BrowserConfirmation>());
  const permissionPrompts = shallowReactive(new Map<string, WebPageQuestion>());
  const hosts = new Map<string, BrowserHost>();
  const ending = new Set<string>();
  /** Where the messages of the open chat are: the windows stand there. */
  const room = shallowRef<HTMLElement | null>(null);

  const list = computed(() => [...sessions.value.values()]);
  const active = (chatId: string) => sessions.value.has(chatId);

  function ensure(chatId: string): ChatBrowser {
    const known = sessions.value.get(chatId);
    if (known) return known;
    sessions.value.set(chatId, {
      chatId,
      visible: true,
      minimized: false,
      fullscreen: false,
      takeover: false,
      url: normalizePageUrl(readStored<string>(PAGES_KEY)[chatId]),
      title: '',
      loading: false,
      error: '',
      notice: null,
      navigationId: '',
      geometry: { place: null, width: 540, height: 400 },
    });
    return sessions.value.get(chatId)!;
  }

  function show(chatId: string): ChatBrowser {
    return Object.assign(ensure(chatId), { visible: true, minimized: false, error: '' });
  }

  function updatePage(chatId: string, { url, title }: { url?: string; title?: string }): void {
    const browser = ensure(chatId);
    if (title !== undefined) browser.title = title.slice(0, LONGEST_TITLE);
    if (url === undefined) return;
    browser.url = normalizePageUrl(url);
    writeEntry(PAGES_KEY, chatId, browser.url || undefined);
  }

  function registerHost(chatId: string, host: BrowserHost): () => void {
    hosts.set(chatId, host);
    return () => hosts.get(chatId) === host && hosts.delete(chatId);
  }

  /** Answers what an agent wants to do. */
  async function confirm(reqId: string, approved: boolean): Promise<void> {
    const question = confirmations.get(reqId);
    if (!question) return;
    try {
      await api.agentBrowserConfirm(question.chatSessionId, reqId, approved);
    } catch (error) {
      // Nobody waits for the answer any more.
      const isGone = error instanceof RequestError && [404, 410].includes(error.status ?? 0);
      if (!isGone) {
        ensure(question.chatSessionId).error = (error as Error).message;
        return;
      }
    }
    confirmations.delete(reqId);
  }

  /** Answers what a page asks for. */
  function respondPermission(requestId: string, allow: boolean): void {
    const question = permissionPrompts.get(requestId);
    if (!question) return;
    void webPages?.respondAgentBrowserPermission(requestId, allow);
    permissionPrompts.delete(requestId);
    const browser = sessions.value.get(question.chatId ?? '');
    if (browser && !allow) browser.notice = { code: 'CONFIRMATION_DENIED', permission: question.permission };
  }

  const questionsOf = (chatId: string) =>
    [...permissionPrompts.values()].filter(question => question.chatId === chatId);

  /** Another page has come: what was said and asked about the one before is over, but for its downloads. */
  function leavePage(chatId: string): void {
    for (const { kind, requestId } of questionsOf(chatId)) {
      if (kind === 'permission') respondPermission(requestId, false);
    }
    ensure(chatId).notice = null;
  }

  async function setTakeover(chatId: string, wanted: boolean): Promise<void> {
    await api.agentBrowserTakeover(chatId, wanted);
    ensure(chatId).takeover = wanted;
  }

  /** Ends the browser of a chat, and forgets its logins if that is wanted. The window stays until that is done. */
  async function end(chatId: string, clear = false): Promise<void> {
    for (const question of questionsOf(chatId)) respondPermission(question.requestId, false);
    ending.add(chatId);
    try {
      await api.agentBrowserEnd(chatId);
      if (clear) await webPages?.clearAgentBrowserData(chatId);
      else await webPages?.endAgentBrowserSession(chatId);
    } finally {
      ending.delete(chatId);
    }
    forget(chatId);
    writeEntry(PAGES_KEY, chatId);
  }

  function forget(chatId: string): void {
    hosts.delete(chatId);
    sessions.value.delete(chatId);
    for (const [reqId, { chatSessionId }] of confirmations) {
      if (chatSessionId === chatId) confirmations.delete(reqId);
    }
  }

  function onNotice({ chatId, code, permission }: WebPageNotice): void {
    // Those of mini apps are told where the app is shown.
    if (chatId) show(chatId).notice = { code: code || 'PERMISSION_DENIED', permission: permission || '' };
  }

  function onQuestion(question: WebPageQuestion): void {
    if (!question.chatId) return;
    show(question.chatId);
    permissionPrompts.set(question.requestId, question);
    // The shell takes silence for a no by then.
    setTimeout(() => permissionPrompts.delete(question.requestId), QUESTION_MS);
  }

  const followBackend = () =>
    sseBus.follow(
      {
        agent_browser_open({ chatSessionId, navigationId, url }) {
          Object.assign(show(chatSessionId), { navigationId, url: normalizePageUrl(url), loading: true });
        },
        agent_browser_request: ({ chatSessionId, reqId }) => hosts.get(chatSessionId)?.execute(reqId),
        agent_browser_cancel: ({ chatSessionId, reqId }) => hosts.get(chatSessionId)?.cancel(reqId),
        agent_browser_confirm(question) {
          show(question.chatSessionId);
          confirmations.set(question.reqId, question);
        },
        agent_browser_confirm_cancel: ({ reqId }) => void confirmations.delete(reqId),
        agent_browser_state({ chatSessionId, takeover }) {
          const browser = sessions.value.get(chatSessionId);
          if (browser) browser.takeover = takeover;
        },
        agent_browser_end: ({ chatSessionId }) => void (ending.has(chatSessionId) || forget(chatSessionId)),
        agent_browser_notice: ({ chatSessionId, ...notice }) =>
          onNotice({ ...notice, chatId: chatSessionId }),
        agent_deleted: ({ pureId }) => forgetLogins(`p2p-${pureId}`, `p2p-CrewAI:${pureId}`),
        crew_updated: change => void (change.action === 'deleted' && forgetLogins(`crew-${change.crewId}`)),
      },
      {
        onReconnected: () => {
          for (const host of hosts.values()) host.tellAgain();
        },
      },
    );

  /** Who gets the id of a deleted agent or crew later is somebody else. */
  function forgetLogins(...chatIds: string[]): void {
    for (const chatId of chatIds.filter(canHaveBrowser)) {
      forget(chatId);
      writeEntry(PAGES_KEY, chatId);
      void webPages?.clearAgentBrowserData(chatId);
    }
  }

  const { connectSSE, cleanupSSE } = liveConnection(() => {
    // A plain browser can't show the pages: it must not take their addresses, which are handed out once.
    if (!webPages) return () => {};
    const stops = [
      followBackend(),
      webPages.onAgentBrowserPermission(onQuestion),
      webPages.onAgentBrowserNotice(onNotice),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  });

  return {
    /** Whether chats have browsers here. */
    isOffered: webPages !== null,
    list,
    confirmations,
    permissionPrompts,
    room,
    active,
    ensure,
    show,
    updatePage,
    registerHost,
    confirm,
    respondPermission,
    leavePage,
    setTakeover,
    end,
    connectSSE,
    cleanupSSE,
  };
});
