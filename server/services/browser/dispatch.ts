/*
 * Hands requests to the browser window and settles them with its answer. `dispatch` broadcasts a
 * reduced notice, `operation` gives out the full payload, and `respond` takes the result; the
 * latter two find a request only while it is `dispatched`. A snapshot must still be the latest to
 * be accepted, while other successful results are projected and resolved at once.
 */
import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import { broadcast } from '../../events/sse.ts';
import { safeUrl } from '../../runtime/turn/index.ts';
import type { ActRequest, BrowserOperation } from '../../shared/records/browser.ts';
import { isFailureCode } from '../../shared/rules/browser.ts';
import { failure } from './failures.ts';
import { findRequest, type PendingRequest, rejectAfter, rejectRequest, resolveRequest } from './pending.ts';
import { acceptSnapshot, projectResult, projectSnapshot } from './results.ts';
import { sessions } from './sessions.ts';

const REQUEST_TIMEOUT = 15_000;
/** How much longer than itself a wait may take. */
const WAIT_MARGIN = 2000;

/** Hands a request to the window; `isGranted` when the user allows such acts, or this one. */
export function dispatch(request: PendingRequest, isGranted: boolean): void {
  const { reqId, chatSessionId, operation } = request;
  if (!sessions.get(chatSessionId)?.ready) {
    rejectRequest(request, failure('HOST_NOT_READY', '受控浏览器窗口尚未打开或页面尚未就绪'));
    return;
  }
  // The token is put on the operation itself, so it travels with the full payload, while
  // `publicAction` keeps it out of the broadcast.
  if (isGranted && operation.kind === 'act') operation.action.confirmationToken = randomUUID();
  // This has to come before the broadcast: the window may ask for the payload at once, and
  // `operation` would not find the request in another state.
  request.state = 'dispatched';
  // A wait of 10000 ms gets 12000, so that the window can report its own timeout first; everything
  // else gets 15000.
  const patience = operation.kind === 'wait' ? operation.timeout_ms + WAIT_MARGIN : REQUEST_TIMEOUT;
  rejectAfter(request, patience, failure('HOST_TIMEOUT', '浏览器宿主未响应'));
  const { kind } = operation;
  const payload = kind === 'act' ? { kind, action: publicAction(operation.action) } : { kind };
  broadcast('agent_browser_request', { chatSessionId, reqId, payload });
}

/** What everybody may see of an act who follows the live events. */
function publicAction(action: ActRequest): Partial<ActRequest> {
  // Fingerprint and token are dropped here; below, files shrink to their names and the address
  // goes through `safeUrl`.
  const { expectedFingerprint: _, confirmationToken: __, ...open } = action;
  return {
    ...open,
    ...(open.files && { files: open.files.map(file => basename(file)) }),
    ...(open.url && { url: String(safeUrl(open.url)) }),
  };
}

/** All that the window needs to know. A snapshot shows the page that was there when it was last asked for. */
export function operation(chatSessionId: string, reqId: string): BrowserOperation {
  const request = findRequest(chatSessionId, reqId, 'dispatched');
  if (!request) throw failure('NOT_FOUND', '执行载荷不存在或已过期');
  const session = sessions.get(chatSessionId);
  if (session && request.operation.kind === 'snapshot') {
    // The generation is noted when the payload is fetched, not when the request is dispatched. If
    // it goes from 3 to 4 before the fetch, the snapshot still counts; if it reaches 5 before the
    // answer, the snapshot is stale.
    request.navigationGeneration = session.navigationGeneration;
  }
  return request.operation;
}

/**
 * Fields are unknown because they come from outside; `respond` tests or converts them as it uses
 * them.
 */
interface HostAnswer {
  reqId?: unknown;
  ok?: unknown;
  result?: unknown;
  error?: unknown;
  errorCode?: unknown;
}

export function respond(chatSessionId: string, answer: HostAnswer): void {
  const request = findRequest(chatSessionId, answer.reqId, 'dispatched');
  if (!request) throw failure('NOT_FOUND', '未知或过期的浏览器请求');
  if (!answer.ok) {
    // A code that isn't known becomes `EXECUTION_FAILED`, and the text is cut to 500 characters.
    const code = isFailureCode(answer.errorCode) ? answer.errorCode : 'EXECUTION_FAILED';
    rejectRequest(request, failure(code, String(answer.error || 'webview 执行失败').slice(0, 500)));
  } else if (request.operation.kind === 'snapshot') {
    takeSnapshot(request, answer.result);
  } else {
    resolveRequest(request, projectResult(request.operation, answer.result));
  }
}

function takeSnapshot(request: PendingRequest, result: unknown): void {
  const snapshot = projectSnapshot(result);
  const session = sessions.get(request.chatSessionId);
  // Both must match: the sequence number tells whether this is still the session's current
  // snapshot request, the generation whether the page has stayed the same since the fetch.
  const isLatest =
    session?.snapshotSeq === request.snapshotSeq &&
    session.navigationGeneration === request.navigationGeneration;
  if (!snapshot.version) {
    rejectRequest(request, failure('EXECUTION_FAILED', '快照缺少页面版本'));
  } else if (!session || !isLatest) {
    rejectRequest(request, failure('STALE_SNAPSHOT', '快照响应已过期，请使用最新快照'));
  } else {
    // Only a current snapshot with a version may reach the session. Nothing comes back if its
    // elements don't hold up, and the request is then rejected.
    const accepted = acceptSnapshot(session, snapshot);
    if (accepted) resolveRequest(request, accepted);
    else rejectRequest(request, failure('EXECUTION_FAILED', '快照元素索引或指纹无效'));
  }
}
