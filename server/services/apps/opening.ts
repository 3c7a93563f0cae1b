import { randomUUID } from 'node:crypto';
import { broadcast } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import type { Job } from '../../shared/records/jobs.ts';
import { Refusal } from '../../shared/refusal.ts';
import { normalizeError } from './logs/index.ts';

const PATIENCE_MS = 60_000;

/** An app that a page of the workbench was asked to open. */
interface Opening {
  openId: string;
  /** How many wait for it. */
  waiting: number;
  outcome: PromiseWithResolvers<void>;
  timer: NodeJS.Timeout;
}

const openings = new Map<string, Opening>();

/** Has the app opened in the workbench, and waits until it is. Whoever asks meanwhile waits for the same. */
export async function openApp({ id, title }: Pick<Job, 'id' | 'title'>, signal: AbortSignal) {
  const opening = openings.get(id) ?? beginOpening(id);
  opening.waiting += 1;
  signal.addEventListener('abort', () => {
    opening.waiting -= 1;
    // Nobody wants to know any more: the next one asks anew.
    if (opening.waiting === 0) endOpening(id, opening);
  });
  await opening.outcome.promise;
  return { appId: id, title, opened: true };
}

interface OpenReport {
  openId?: unknown;
  /** False: it could not be opened, for the reason of `error`. */
  ok?: unknown;
  error?: unknown;
}

/** What the page says that was asked to open it. */
export function reportOpened(appId: string, { openId, ok, error }: OpenReport): void {
  const opening = openings.get(appId);
  if (!opening || opening.openId !== openId) {
    throw new Refusal(404, t('api.apps.openUnknown'), { code: 'NOT_FOUND', form: 'coded-error' });
  }
  endOpening(appId, opening);
  if (ok !== false) opening.outcome.resolve();
  else opening.outcome.reject(failed(normalizeError(error || t('api.apps.openFailed')).error));
}

function beginOpening(appId: string): Opening {
  const timer = setTimeout(() => {
    endOpening(appId, opening);
    opening.outcome.reject(failed(t('api.apps.openTimeout')));
  }, PATIENCE_MS);
  const opening = { openId: randomUUID(), waiting: 0, outcome: Promise.withResolvers<void>(), timer };
  // It may fail when all who waited have left.
  opening.outcome.promise.catch(() => {});
  openings.set(appId, opening);
  broadcast('vnxapp_open', { appId, openId: opening.openId });
  return opening;
}

function endOpening(appId: string, opening: Opening): void {
  clearTimeout(opening.timer);
  if (openings.get(appId) === opening) openings.delete(appId);
}

const failed = (message: string): Refusal =>
  new Refusal(500, message, { code: 'UPSTREAM_ERROR', form: 'coded-error' });
