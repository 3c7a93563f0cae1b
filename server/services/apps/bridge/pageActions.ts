import { randomUUID } from 'node:crypto';
import { broadcast } from '../../../events/sse.ts';
import { t } from '../../../i18n/index.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { inLanguage, refuseSecrets } from '../../browser/index.ts';
import { normalizeError } from '../logs/index.ts';
import { normalizeUi } from '../manifest/index.ts';
import { checkBrowser, checkWebAction } from '../permissions/index.ts';
import { fault } from './faults.ts';
import { forgetOldPictures } from './pagePictures.ts';

/** Less than the tools of agents wait for an answer, so that they hear the reason. */
const PATIENCE_MS = 12_000;

/** What agents want to see or do in the pages of apps, by the id under which the page's host answers. */
const pending = new Map<string, PromiseWithResolvers<unknown>>();

/** Has the workbench read or operate the open page of an app, as long as whoever asks waits for it. */
export async function actOnPage(app: Job, payload: unknown, signal: AbortSignal): Promise<unknown> {
  checkBrowser(app);
  const ui = normalizeUi(app.appMeta?.ui, app.appMeta?.runtime);
  if (ui?.type !== 'web' || ui.renderer !== 'webview') throw fault('INVALID_ARGUMENT', 'noWebview');
  const { kind, action } = isRecord(payload) ? payload : {};
  if (kind !== 'snapshot' && kind !== 'act') throw fault('INVALID_ARGUMENT', 'pageActionKind');
  if (kind === 'act' && isRecord(action) && action.action === 'upload') {
    checkWebAction(app, 'upload');
    refuseSecrets(action.files);
  }

  const reqId = randomUUID();
  const answer = Promise.withResolvers<unknown>();
  const timer = setTimeout(() => {
    const code = 'UPSTREAM_ERROR';
    answer.reject(new Refusal(504, t('appBridge.pageSilent'), { code }));
  }, PATIENCE_MS);
  pending.set(reqId, answer);
  signal.addEventListener('abort', () => answer.reject(signal.reason));
  try {
    broadcast('vnxapp_browser_request', {
      appId: app.id,
      reqId,
      payload: payload as Record<string, unknown>,
      record: true,
    });
    return await answer.promise;
  } finally {
    clearTimeout(timer);
    if (pending.delete(reqId)) broadcast('vnxapp_browser_cancel', { appId: app.id, reqId });
    void forgetOldPictures(app);
  }
}

interface PageReport {
  reqId?: unknown;
  ok?: unknown;
  result?: unknown;
  error?: unknown;
  errorCode?: unknown;
}

/** What the page's host has seen or done. */
export function reportPageAction({ reqId, ok, result, error, errorCode }: PageReport): void {
  const answer = pending.get(String(reqId));
  if (!answer) throw fault('NOT_FOUND', 'unknownPageAction');
  pending.delete(String(reqId));
  const message = inLanguage(normalizeError(error || t('appBridge.pageActionFailed')).error);
  if (ok) answer.resolve(result ?? null);
  else answer.reject(new Refusal(500, message, { code: String(errorCode || 'INTERNAL') }));
}
