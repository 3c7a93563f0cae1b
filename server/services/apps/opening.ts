import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { broadcast, sseClients } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type { PageStatus } from '../../shared/records/apps.ts';
import type { Job } from '../../shared/records/jobs.ts';
import { Refusal } from '../../shared/refusal.ts';
import { normalizeError } from './logs/index.ts';

const PATIENCE_MS = 60_000;
/** Without a window that can show it, nobody answers. Whoever shows it listens for a while to what goes wrong there. */
const SHOWING_MS = 35_000;

/** An app that a page of the workbench was asked to open. */
interface Opening {
  appId: string;
  /** Somebody only wants to know what its page is like. */
  isProof: boolean;
  openId: string;
  /** How many wait for it. */
  waiting: number;
  outcome: PromiseWithResolvers<Outcome>;
  timer: NodeJS.Timeout;
}

interface Outcome {
  /** Why the app isn't open; empty when it is. */
  fault: string;
  page: Partial<PageStatus>;
}

const openings = new Set<Opening>();

/** Has the app opened in the workbench, and waits until it is. Whoever asks meanwhile waits for the same. */
export async function openApp(app: Job, signal: AbortSignal) {
  const { fault } = await open(app.id, false, signal);
  if (fault) throw new Refusal(500, fault, { code: 'UPSTREAM_ERROR', form: 'coded-error' });
  return { appId: app.id, title: app.appMeta?.title || app.title, opened: true };
}

/** The same for who wants to know what its page is like. Without a window of the workbench, nobody sees it. */
export async function showPage(appId: string): Promise<Partial<PageStatus>> {
  if (sseClients.size === 0) return { unseen: true };
  const late = AbortSignal.timeout(SHOWING_MS);
  const silence = once(late, 'abort').then(() => ({ page: { unseen: true } }));
  return (await Promise.race([open(appId, true, late), silence])).page;
}

function open(appId: string, isProof: boolean, signal: AbortSignal): Promise<Outcome> {
  const isSame = (one: Opening) => one.appId === appId && one.isProof === isProof;
  const opening = [...openings].find(isSame) ?? beginOpening(appId, isProof);
  opening.waiting += 1;
  signal.addEventListener('abort', () => {
    opening.waiting -= 1;
    // Nobody wants to know any more: the next one asks anew.
    if (opening.waiting === 0) endOpening(opening);
  });
  return opening.outcome.promise;
}

interface OpenReport {
  openId?: unknown;
  /** False: it could not be opened, for the reason of `error`. */
  ok?: unknown;
  error?: unknown;
  /** What its page is like, where that says more. */
  page?: unknown;
}

/** What the page says that was asked to open it. */
export function reportOpened(appId: string, { openId, ok, error, page }: OpenReport): void {
  const opening = [...openings].find(one => one.appId === appId && one.openId === openId);
  if (!opening) {
    throw new Refusal(404, t('api.apps.openUnknown'), { code: 'NOT_FOUND', form: 'coded-error' });
  }
  endOpening(opening);
  const isOpen = ok !== false;
  const fault = isOpen ? '' : normalizeError(error || t('api.apps.openFailed')).error;
  const seen = { loaded: isOpen, bridgeReady: isOpen, errors: fault ? [fault] : [] };
  opening.outcome.resolve({ fault, page: { ...seen, ...(isRecord(page) && page) } });
}

function beginOpening(appId: string, isProof: boolean): Opening {
  const timer = setTimeout(() => {
    endOpening(opening);
    opening.outcome.resolve({ fault: t('api.apps.openTimeout'), page: { unseen: true } });
  }, PATIENCE_MS);
  const opening = {
    appId,
    isProof,
    openId: randomUUID(),
    waiting: 0,
    outcome: Promise.withResolvers<Outcome>(),
    timer,
  };
  openings.add(opening);
  broadcast('vnxapp_open', { appId, openId: opening.openId, ...(isProof && { isProof }) });
  return opening;
}

function endOpening(opening: Opening): void {
  clearTimeout(opening.timer);
  openings.delete(opening);
}
