/*
 * Requests with which the page serves the browser of a chat: it reads and sets permissions,
 * reports pages that have opened, and carries out operations. Each path contains the chat's id. An
 * operation is fetched by its `reqId`, and its outcome goes back under the same `reqId`; a
 * navigation is likewise taken by its own id.
 */
import type { BrowserOperation, BrowserPermission } from '../../../server/shared/records/browser.ts';
import type { PermissionMode } from '../../../server/shared/records/config.ts';
import { request, url } from './request.ts';

interface PageReport {
  url: string;
  navigationId: string;
  /** Nobody has asked for this page over the backend. */
  manual: boolean;
  error?: string;
}

/**
 * `reqId` has to be that of the operation being answered, as nothing else in the report says which
 * one it belongs to.
 */
interface OperationReport {
  reqId: string;
  ok: boolean;
  result?: unknown;
  error?: string;
  errorCode?: string;
}

type Permissions = { permissions: BrowserPermission[] };

/** The browser of a chat, by the chat's id. */
export const browserApi = {
  getAgentBrowserPermissions: (chatId: string) =>
    request<Permissions>('GET', url`/api/agent-browser/${chatId}/permissions`),
  // Answers with the permissions in the same shape as the getter, so a caller can replace its list
  // without reading again.
  setAgentBrowserPermission: (chatId: string, permission: string, mode: PermissionMode) =>
    request<Permissions>('PUT', url`/api/agent-browser/${chatId}/permissions`, { permission, mode }),
  agentBrowserReady: (chatId: string, report: PageReport) =>
    request('POST', url`/api/agent-browser/${chatId}/ready`, report),
  // The address comes only with this answer; the caller needs no more than the navigation's id
  // beforehand.
  agentBrowserTakeNavigation: (chatId: string, navigationId: string) =>
    request<{ url: string }>('POST', url`/api/agent-browser/${chatId}/navigation/${navigationId}/take`),
  agentBrowserConfirm: (chatId: string, reqId: string, approved: boolean) =>
    request('POST', url`/api/agent-browser/${chatId}/confirm`, { reqId, approved }),
  agentBrowserOperation: (chatId: string, reqId: string) =>
    request<BrowserOperation>('POST', url`/api/agent-browser/${chatId}/operation/${reqId}`),
  agentBrowserRespond: (chatId: string, report: OperationReport) =>
    request('POST', url`/api/agent-browser/${chatId}/respond`, report),
  agentBrowserInvalidate: (chatId: string, reason: string) =>
    request('POST', url`/api/agent-browser/${chatId}/invalidate`, { reason }),
  agentBrowserTakeover: (chatId: string, active: boolean) =>
    request<{ takeover: boolean }>('POST', url`/api/agent-browser/${chatId}/takeover`, { active }),
  /** Also when the page is just being closed. */
  agentBrowserDisconnect: (chatId: string) =>
    request('POST', url`/api/agent-browser/${chatId}/disconnect`, undefined, { keepalive: true }),
  // Unlike the disconnect above, this has no `keepalive`, so it may be lost if the page closes
  // meanwhile.
  agentBrowserEnd: (chatId: string) => request('POST', url`/api/agent-browser/${chatId}/end`),
};
