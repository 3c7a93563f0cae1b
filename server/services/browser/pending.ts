import { broadcast } from '../../events/sse.ts';
import type { BrowserOperation } from '../../shared/records/browser.ts';
import type { PermissionMode } from '../../shared/records/config.ts';
import type { Refusal } from '../../shared/refusal.ts';

/** What is written down of an act about which the user may decide. */
export interface Audit {
  action: string;
  permission: 'upload' | 'sensitive';
  mode: PermissionMode;
  origin: string;
  fileCount: number;
}

/** Something that an agent has asked the browser of its chat, until there is an answer. */
export interface PendingRequest {
  reqId: string;
  chatSessionId: string;
  operation: BrowserOperation;
  state: 'new' | 'awaiting_confirmation' | 'dispatched';
  /** Those of the session when it was asked: an answer from another page doesn't count. */
  navigationGeneration: number;
  snapshotSeq: number;
  audit: Audit | null;
  answer: PromiseWithResolvers<object>;
  timer?: NodeJS.Timeout;
}

const pending = new Map<string, PendingRequest>();

export const addRequest = (request: PendingRequest) => void pending.set(request.reqId, request);

/** The request of this chat in this state; none once it is answered. */
export function findRequest(
  chatSessionId: string,
  reqId: unknown,
  state: PendingRequest['state'],
): PendingRequest | null {
  const request = pending.get(String(reqId));
  return request?.chatSessionId === chatSessionId && request.state === state ? request : null;
}

/** Rejects the request if nobody has answered it by then. */
export function rejectAfter(request: PendingRequest, ms: number, reason: Refusal): void {
  clearTimeout(request.timer);
  request.timer = setTimeout(() => rejectRequest(request, reason), ms).unref();
}

export function resolveRequest(request: PendingRequest, result: object): void {
  if (!leave(request)) return;
  writeAudit(request, 'completed', '');
  request.answer.resolve(result);
}

export function rejectRequest(request: PendingRequest, reason: Refusal): void {
  if (!leave(request)) return;
  const { reqId, chatSessionId, state, audit } = request;
  const code = reason.code ?? 'INTERNAL';
  if (state === 'awaiting_confirmation') broadcast('agent_browser_confirm_cancel', { chatSessionId, reqId });
  if (state === 'dispatched') broadcast('agent_browser_cancel', { chatSessionId, reqId });
  if (code === 'PERMISSION_DENIED' || code === 'CONFIRMATION_DENIED') {
    broadcast('agent_browser_notice', { chatSessionId, code, permission: audit?.permission ?? '' });
  }
  writeAudit(request, 'rejected', code);
  request.answer.reject(reason);
}

/** Rejects what the chat is waiting for; all of it, or what is in one state. */
export function rejectRequests(
  chatSessionId: string,
  reason: Refusal,
  state?: PendingRequest['state'],
): void {
  for (const request of [...pending.values()]) {
    if (request.chatSessionId === chatSessionId && (!state || request.state === state)) {
      rejectRequest(request, reason);
    }
  }
}

/** Answers whether this is the first outcome, which alone counts. */
function leave(request: PendingRequest): boolean {
  clearTimeout(request.timer);
  return pending.delete(request.reqId);
}

export function writeAudit(
  { reqId, chatSessionId, audit }: Pick<PendingRequest, 'reqId' | 'chatSessionId' | 'audit'>,
  outcome: 'completed' | 'rejected',
  code: string,
): void {
  if (!audit) return;
  const { action, permission, mode, origin, fileCount } = audit;
  const time = new Date().toISOString();
  const line = { time, reqId, chatSessionId, action, permission, mode, outcome, code, origin, fileCount };
  console.log('[AgentBrowserAudit]', JSON.stringify(line));
}
