import type { ShellAnswer } from './desktopBridge.ts';

/** The element in which the shell shows a web page, with logins of its own. Its methods work once a page is there. */
export interface WebView extends HTMLElement {
  getWebContentsId: () => number;
  getURL: () => string;
  getTitle: () => string;
  /** Fails when the page can't be loaded. */
  loadURL: (url: string) => Promise<void>;
  stop: () => void;
  capturePage: () => Promise<{ toDataURL: () => string }>;
}

/** Network error of a load that was given up, as for another page or for a download. */
export const LOAD_ABORTED = -3;
/** A page can be used long before its last picture is there, which may be never. */
export const READY_MS = 3000;

/** What can't be done in a web page, with the code by which the agent knows it. */
export class PageFailure extends Error {
  override name = 'PageFailure';
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

/** A view can't be moved in the document without loading its page anew. */
export function createWebView(partition: string, url: string): WebView {
  const view = document.createElement('webview') as WebView;
  view.setAttribute('partition', partition);
  // The shell has such pages open in the same view.
  view.setAttribute('allowpopups', '');
  view.setAttribute('src', url);
  return view;
}

/** What comes of it, if that comes in time. */
export async function inTime<Result>(
  work: Promise<Result>,
  ms: number,
  reason: () => PageFailure,
): Promise<Result> {
  const limit = Promise.withResolvers<never>();
  const timer = setTimeout(() => limit.reject(reason()), ms);
  try {
    return await Promise.race([work, limit.promise]);
  } finally {
    clearTimeout(timer);
  }
}

/** What the shell has done or found out. */
export function resultOf<Result>(answer: ShellAnswer<Result>): Result {
  if ('error' in answer) throw new PageFailure(answer.error.code, answer.error.message);
  return answer.result;
}
