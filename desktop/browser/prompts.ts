import { randomUUID } from 'node:crypto';
import type { BrowserWindow, WebContents } from 'electron';
import type { Owner } from './guests.ts';

const PATIENCE_MS = 60_000;

export interface Question {
  kind: 'permission' | 'download';
  permission: string;
  /** The website; empty when there is none. */
  origin: string;
  mediaTypes?: string[];
  filename?: string;
}

interface Pending {
  owner: Owner;
  /** Only the page that was asked may answer. */
  page: WebContents;
  answer: (isAllowed: boolean) => void;
  timer: NodeJS.Timeout;
}

const pending = new Map<string, Pending>();
let getWindow: () => BrowserWindow | null = () => null;

export function askIn(window: typeof getWindow): void {
  getWindow = window;
}

function currentPage(): WebContents | null {
  const window = getWindow();
  return window && !window.isDestroyed() ? window.webContents : null;
}

/** Asks the user in the page of the workbench. Without an answer it is a no. */
export function prompt(owner: Owner, question: Question): Promise<boolean> {
  const page = currentPage();
  if (!page) return Promise.resolve(false);
  return new Promise(answer => {
    const requestId = randomUUID();
    const timer = setTimeout(() => settle(requestId, false), PATIENCE_MS).unref();
    pending.set(requestId, { owner, page, answer, timer });
    page.send('agent-browser:permission-request', { ...question, ...owner, requestId });
  });
}

/** Answers whether it was still open. */
function settle(requestId: string, isAllowed: boolean): boolean {
  const question = pending.get(requestId);
  if (!question) return false;
  pending.delete(requestId);
  clearTimeout(question.timer);
  question.answer(isAllowed);
  return true;
}

export const takeAnswer = (page: WebContents, requestId: string, isAllowed: boolean): boolean =>
  pending.get(requestId)?.page === page && settle(requestId, isAllowed);

/** Refuses what waits for an answer for a chat or an app, or everything. */
export function refusePrompts(owner?: Owner): void {
  const isMeant = (other: Owner) => !owner || JSON.stringify(other) === JSON.stringify(owner);
  for (const [requestId, question] of [...pending]) if (isMeant(question.owner)) settle(requestId, false);
}

export function notify(owner: Owner, code: string, permission = ''): void {
  currentPage()?.send('agent-browser:notice', { ...owner, code, permission });
}
