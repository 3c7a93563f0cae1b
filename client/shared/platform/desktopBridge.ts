import type { ActRequest } from '../../../server/shared/records/browser.ts';
import type { MenuAction } from '../../../server/shared/records/config.ts';

/** The shell tells failures as values, with their codes. */
export type ShellAnswer<Result> = { result: Result } | { error: { code: string; message: string } };

/** What a web page wants, in the browser of a chat or in a mini app. */
export interface WebPageQuestion {
  requestId: string;
  chatId?: string;
  appId?: string;
  kind: 'permission' | 'download';
  permission: string;
  /** Empty when the page has no address on the web. */
  origin: string;
  mediaTypes?: string[];
  filename?: string;
}

export interface WebPageNotice {
  chatId?: string;
  appId?: string;
  code: string;
  permission: string;
}

export interface AppViewClaim {
  /** Names the place where a draft keeps what it stores; empty for a saved app. */
  draftPartition: string;
  generation: number;
  permissions: object;
  granted: object;
}

interface WebPages {
  /** From then on the shell knows whose the view is, by its number. */
  registerAgentBrowser: (chatId: string, guestId: number) => Promise<unknown>;
  /** Shows scripts what is in closed shadow roots. */
  prepareAgentBrowser: (chatId: string, guestId: number) => Promise<ShellAnswer<object>>;
  /** Runs a page-control script, also while the page still loads: the view itself would wait for its last picture. */
  runAgentBrowserScript: <Value>(
    chatId: string,
    guestId: number,
    script: string,
  ) => Promise<ShellAnswer<Value>>;
  actAgentBrowser: (chatId: string, guestId: number, action: ActRequest) => Promise<ShellAnswer<object>>;
  uploadAgentBrowserFiles: (
    chatId: string,
    guestId: number,
    action: ActRequest,
  ) => Promise<ShellAnswer<object>>;
  /** The view of a mini app, with what its page may do; told anew whenever that changes. */
  registerAppBrowser: (appId: string, guestId: number, claim: AppViewClaim) => Promise<unknown>;
  /** As `runAgentBrowserScript`. */
  runAppBrowserScript: <Value>(
    appId: string,
    guestId: number,
    script: string,
    claim: AppViewClaim,
  ) => Promise<ShellAnswer<Value>>;
  uploadAppBrowserFiles: (
    appId: string,
    guestId: number,
    action: ActRequest,
    claim: AppViewClaim,
  ) => Promise<ShellAnswer<object>>;
  endAgentBrowserSession: (chatId: string) => Promise<unknown>;
  clearAgentBrowserData: (chatId: string) => Promise<unknown>;
  respondAgentBrowserPermission: (requestId: string, allow: boolean) => Promise<unknown>;
  onAgentBrowserPermission: (callback: (question: WebPageQuestion) => void) => () => void;
  onAgentBrowserNotice: (callback: (notice: WebPageNotice) => void) => () => void;
}

interface DesktopBridge extends Partial<WebPages> {
  onMenuAction?: (callback: (action: MenuAction) => void) => () => void;
  setBadgeCount?: (count: number, description: string) => void;
  /** What the page of a mini app does with files and pictures of this computer. */
  invokeAppLocalFiles?: (
    operation: string,
    context: { appId: string; documentId: string; permissions: Record<string, boolean> },
    args: object,
  ) => Promise<{ result?: unknown; error?: { code: string; message: string } } | null>;
  /** Ends that for a page that is gone. */
  cancelAppLocalFiles?: (appId: string, documentId: string) => Promise<unknown>;
}

const offered = (window as { desktopBridge?: DesktopBridge }).desktopBridge;

/** In the desktop shell; a plain browser has neither its menus nor its badge. */
export const isInShell = Boolean(offered);
/** What the desktop shell offers the page. */
export const desktopBridge: DesktopBridge = offered ?? {};

/** What shows web pages; a plain browser can't. */
export const webPages: WebPages | null = offered?.registerAgentBrowser ? (offered as WebPages) : null;
