import type { SnapshotElement } from '../../shared/records/browser.ts';

/** What is known of the browser of a chat. It is in memory alone: a window that shows a page tells it again. */
export interface BrowserSession {
  /** Its window shows a page, and is there. */
  ready: boolean;
  /** The user controls the page. */
  takeover: boolean;
  /** That of the latest snapshot; empty when the page is another by now. */
  version: string;
  /** What agents may name: the elements of the latest snapshot. */
  refs: Map<string, SnapshotElement>;
  /** Only the page that was opened last counts; empty once any page will do. */
  awaitingNavigation: string;
  /** Counts the pages, so that a late snapshot of an earlier one is known. */
  navigationGeneration: number;
  snapshotSeq: number;
  url: string;
  /** Who waits for a page to be opened. */
  opening: Opening | null;
}

interface Opening {
  navigationId: string;
  answer: PromiseWithResolvers<void>;
  /** The window knows where to go. */
  noteTaken: () => void;
}

export const sessions = new Map<string, BrowserSession>();

export function openSession(chatSessionId: string): BrowserSession {
  const known = sessions.get(chatSessionId);
  if (known) return known;
  const session: BrowserSession = {
    ready: false,
    takeover: false,
    version: '',
    refs: new Map(),
    awaitingNavigation: '',
    navigationGeneration: 0,
    snapshotSeq: 0,
    url: '',
    opening: null,
  };
  sessions.set(chatSessionId, session);
  return session;
}

/** What the latest snapshot has listed is no longer there. */
export function forgetPage(session: BrowserSession): void {
  session.version = '';
  session.refs = new Map();
  session.navigationGeneration++;
}
