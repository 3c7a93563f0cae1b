/*
 * Takes in what happens to the window of a chat: a page has loaded or failed, has changed, is
 * controlled by the user, or is gone. Each function changes the session first and then settles
 * those who wait, be it openPage through session.opening or requests through rejectRequests.
 */
import { broadcast } from '../../events/sse.ts';
import { safeUrl } from '../../runtime/turn/index.ts';
import { failure } from './failures.ts';
import { forgetNavigations } from './open.ts';
import { rejectRequests } from './pending.ts';
import { assertChatId } from './scope.ts';
import { forgetPage, openSession, sessions } from './sessions.ts';

interface PageReport {
  url?: unknown;
  navigationId?: unknown;
  manual?: unknown;
  /** Why the page could not be loaded. */
  error?: unknown;
}

/** The window shows a page, or could not load it. Answers whether that is still of interest. */
export function markReady(chatSessionId: string, report: PageReport): { accepted: boolean } {
  assertChatId(chatSessionId);
  const session = openSession(chatSessionId);
  const navigationId = String(report.navigationId ?? '');
  // A page that the user has opened counts at once, and ends the wait for the one asked for.
  if (report.manual === true) session.awaitingNavigation = '';
  // A late report of an earlier page stops here, before it can mark the session as ready.
  if (session.awaitingNavigation && session.awaitingNavigation !== navigationId) return { accepted: false };
  session.awaitingNavigation = '';
  // Only a report with the id of the opening settles it; any other may still update the session.
  const opening = session.opening?.navigationId === navigationId ? session.opening : null;
  if (report.error) {
    opening?.answer.reject(
      failure('NAVIGATION_FAILED', `页面加载失败: ${String(report.error).slice(0, 300)}`),
    );
    return { accepted: true };
  }
  session.ready = true;
  session.url = report.url ? String(safeUrl(String(report.url))) : session.url;
  opening?.answer.resolve();
  return { accepted: true };
}

/** The page has changed so much that nothing of its snapshot holds. */
export function invalidate(chatSessionId: string, reason: unknown): void {
  // Unlike markReady, this creates no session for a chat that has none.
  const session = sessions.get(chatSessionId);
  if (session) forgetPage(session);
  const expired = failure('CONFIRMATION_EXPIRED', String(reason || '页面已变化'));
  // Only acts still before the user expire. Those already dispatched go on, as an act may itself
  // change the page.
  rejectRequests(chatSessionId, expired, 'awaiting_confirmation');
}

export function setTakeover(chatSessionId: string, active: unknown): { takeover: boolean } {
  assertChatId(chatSessionId);
  const session = sessions.get(chatSessionId);
  if (!session) throw failure('HOST_NOT_READY', '受控浏览器会话尚未创建');
  session.takeover = active === true;
  if (session.takeover) {
    rejectRequests(chatSessionId, failure('USER_TAKEOVER', '用户已接管页面'));
    // An opening isn't among the pending requests, so it needs a rejection of its own.
    session.opening?.answer.reject(failure('USER_TAKEOVER', '用户正在接管页面'));
  }
  broadcast('agent_browser_state', { chatSessionId, takeover: session.takeover });
  return { takeover: session.takeover };
}

/** The window is gone, and with it whoever had taken over: nobody could hand the page back. */
export function hostDisconnected(chatSessionId: string): void {
  const session = sessions.get(chatSessionId);
  if (session) session.ready = false;
  rejectRequests(chatSessionId, failure('HOST_DISCONNECTED', '浏览器宿主已断开'));
  if (session?.takeover) setTakeover(chatSessionId, false);
}

export function end(chatSessionId: string): { ended: true } {
  assertChatId(chatSessionId);
  const session = sessions.get(chatSessionId);
  // The local variable still holds the session, whose opening is rejected below.
  sessions.delete(chatSessionId);
  rejectRequests(chatSessionId, failure('HOST_DISCONNECTED', '浏览器宿主已断开'));
  session?.opening?.answer.reject(failure('HOST_DISCONNECTED', '浏览器会话已结束'));
  forgetNavigations(chatSessionId);
  broadcast('agent_browser_end', { chatSessionId });
  return { ended: true };
}
