/*
 * Opens pages in the window of a chat and waits for them. openPage keeps the whole address under a
 * fresh id and broadcasts that id; the window trades it for the address through takeNavigation,
 * and a later report about the page settles the promise kept in the session. Ending a session
 * drops its addresses through forgetNavigations.
 */
import { randomUUID } from 'node:crypto';
import { broadcast } from '../../events/sse.ts';
import { safeUrl } from '../../runtime/turn/index.ts';
import { normalizeUrl } from './addresses.ts';
import { failure } from './failures.ts';
import { assertChatId } from './scope.ts';
import { forgetPage, openSession, sessions } from './sessions.ts';

/** How long the window may take to ask for the address, and then to show the page. */
const PATIENCE_MS = 10_000;
const LOADING_MS = 30_000;
const NAVIGATION_MS = 30_000;

/** Whole addresses may hold secrets: live events tell a part of them, and the window fetches the rest, once. */
const navigations = new Map<string, { chatSessionId: string; url: string }>();

/** Opens a page in the browser of the chat, and waits until it is there. */
export async function openPage(
  chatSessionId: string,
  address: unknown,
  signal?: AbortSignal,
): Promise<{ opened: true; url: string }> {
  assertChatId(chatSessionId);
  const target = normalizeUrl(address);
  const session = openSession(chatSessionId);
  if (session.takeover) throw failure('USER_TAKEOVER', '用户正在接管页面，请先交还给 Agent');

  const navigationId = randomUUID();
  navigations.set(navigationId, { chatSessionId, url: target });
  setTimeout(() => navigations.delete(navigationId), NAVIGATION_MS).unref();
  const answer = Promise.withResolvers<void>();
  let timer: NodeJS.Timeout | undefined;
  // There is one timer at a time: taking the address replaces the 10 seconds of patience with 30
  // seconds for loading.
  const giveUpAfter = (ms: number, code: string, message: string) => {
    clearTimeout(timer);
    timer = setTimeout(() => answer.reject(failure(code, message)), ms);
  };
  const noteTaken = () => giveUpAfter(LOADING_MS, 'PAGE_LOADING', '页面仍在加载，请稍后再获取快照');
  const opening = { navigationId, answer, noteTaken };
  // This must be in place before the broadcast, as reports and takeNavigation find the waiting
  // call through the session.
  Object.assign(session, { ready: false, awaitingNavigation: navigationId, opening });
  forgetPage(session);
  const url = String(safeUrl(target));
  broadcast('agent_browser_open', { chatSessionId, navigationId, url });

  giveUpAfter(PATIENCE_MS, 'HOST_NOT_READY', '受控浏览器窗口未就绪；请确认桌面端聊天窗口在线');
  const abort = () => answer.reject(failure('ABORTED', '浏览器请求已取消'));
  signal?.addEventListener('abort', abort, { once: true });
  // A signal that was aborted before gets no event any more, so this is checked by hand.
  if (signal?.aborted) abort();
  try {
    await answer.promise;
    return { opened: true, url };
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', abort);
    // A later call may have put its own opening here, which must stay.
    if (session.opening === opening) session.opening = null;
  }
}

export function takeNavigation(chatSessionId: string, navigationId: string): { url: string } {
  const navigation = navigations.get(navigationId);
  // An unknown id and one of another chat get the same answer, and the latter keeps its address.
  if (navigation?.chatSessionId !== chatSessionId) throw failure('NOT_FOUND', '导航载荷不存在或已过期');
  navigations.delete(navigationId);
  const opening = sessions.get(chatSessionId)?.opening;
  if (opening?.navigationId === navigationId) opening.noteTaken();
  return { url: navigation.url };
}

export function forgetNavigations(chatSessionId: string): void {
  for (const [id, navigation] of navigations) {
    if (navigation.chatSessionId === chatSessionId) navigations.delete(id);
  }
}
