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

export type ViewEvent = Event & {
  url: string;
  isMainFrame: boolean;
  /** Only the part behind the # has changed, or the history. */
  isInPlace: boolean;
  errorCode: number;
  errorDescription: string;
  /** What the page writes into its console, */
  message: string;
  /** and which script does so. */
  sourceId: string;
};
/** Follows what happens in a view. */
export type OnView = (name: string, listener: (event: ViewEvent) => void) => void;

/** Knows when a page is being left for another one: what a click leads to may still be on its way. */
export function watchArrivals() {
  let leaving: (PromiseWithResolvers<void> & { isSure: boolean }) | null = null;
  let pagesSeen = 0;
  const leave = (isSure: boolean) => {
    leaving ??= { ...Promise.withResolvers<void>(), isSure };
    leaving.isSure ||= isSure;
  };
  const arrive = () => {
    leaving?.resolve();
    leaving = null;
  };
  return {
    follow(on: OnView): void {
      on('did-start-loading', () => leave(false));
      on('did-start-navigation', ({ isMainFrame, isInPlace }) => {
        if (isMainFrame && !isInPlace) leave(true);
        // It was only a frame of the page that has begun to load.
        else if (!leaving?.isSure) arrive();
      });
      on('did-fail-load', ({ isMainFrame }) => isMainFrame && arrive());
      on('did-navigate', () => pagesSeen++);
      on('did-navigate-in-page', ({ isMainFrame }) => isMainFrame && pagesSeen++);
      for (const name of ['dom-ready', 'did-stop-loading', 'render-process-gone']) on(name, arrive);
    },
    isLeaving: () => leaving !== null,
    /** Looks at the page once it is there, and again if that was left meanwhile. */
    async look<Seen>(work: () => Promise<Seen>): Promise<Seen> {
      for (;;) {
        while (leaving) await leaving.promise;
        const own = pagesSeen;
        const [seen] = await Promise.allSettled([work()]);
        if (leaving || own !== pagesSeen) continue;
        if (seen.status === 'fulfilled') return seen.value;
        throw seen.reason;
      }
    },
  };
}

/** What comes of it, if that comes in time. */
export async function inTime<Result>(
  work: Promise<Result>,
  ms: number,
  reason: () => Error,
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
