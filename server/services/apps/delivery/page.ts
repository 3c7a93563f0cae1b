import { isRecord } from '../../../shared/isRecord.ts';
import { backendUrl } from '../../../shared/loopback.ts';
import type { AppCheck, AppUi, VerificationStage, WebUi } from '../../../shared/records/apps.ts';
import type { PageSnapshot } from '../../../shared/records/browser.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { pageChecksOf } from '../../../shared/rules/appChecks.ts';
import { canHaveBrowser } from '../../../shared/rules/browser.ts';
import { authoringRevision } from '../authoring/view.ts';
import { normalizeError } from '../logs/index.ts';
import { isWebsiteInFrame } from '../manifest/index.ts';
import { showPage } from '../opening.ts';
import { status } from '../programs/index.ts';
import { findFrameFault } from './frameFault.ts';
import { type CheckResult, stage } from './stage.ts';

export interface PageFindings {
  uiVerified: VerificationStage;
  checks: CheckResult[];
}

export interface PageWish {
  /** What the page of the workbench says that shows the app. */
  uiEvidence?: unknown;
  /** The authoring revision that it shows, if it isn't that of now by its nature. */
  uiRevision?: unknown;
  /** An agent asks, who can't see its page by himself: in this chat, or in none. */
  chatSessionId?: string | null;
}

/** Finds out whether the page is there, and what has to be on it: from who shows it, or by having it shown to an agent. */
export async function lookAtPage(
  job: Job,
  ui: AppUi,
  { uiEvidence, uiRevision, chatSessionId }: PageWish,
): Promise<PageFindings> {
  const assertions = pageChecksOf(job.appMeta?.verification);
  const judge = (evidence: unknown) => judgePage(ui, assertions, evidence);
  if (!uiEvidence && chatSessionId === undefined) return judge(null);
  // Somebody may have saved another page since that one was shown.
  if (uiRevision !== undefined && uiRevision !== (await authoringRevision(job))) return judge(null);
  // A frame says that it has loaded whatever there is.
  const { entryUrl } = status(job);
  const isInFrame = ui.type === 'web' && ui.renderer === 'iframe';
  const fault = isInFrame && entryUrl ? await findFrameFault(entryUrl) : '';
  if (fault) return judge({ errors: [fault] });
  if (uiEvidence) return judge(uiEvidence);
  if (isWebsiteInFrame(ui)) return judge({ unverified: true });
  // The app's own files tell the workbench alone what is wrong with them.
  const seen = ui.type === 'web' && ui.source === 'bundled' ? await showPage(job.id) : null;
  if (seen && !seen.unseen) return judge(seen);
  // The browser of the chat doesn't look for what has to be on the page.
  if (canHaveBrowser(chatSessionId) && ui.type === 'web' && assertions.length === 0) {
    const baseUrl = status(job).baseUrl ?? '';
    const uiVerified = await lookInBrowser(job.id, ui, { chatSessionId, baseUrl });
    if (uiVerified) return { uiVerified, checks: [] };
  }
  return judge(seen ?? (await showPage(job.id)));
}

/** What whoever shows the page says about it. Without that, nobody has seen it. */
function judgePage(ui: AppUi, declared: AppCheck[], evidence: unknown): PageFindings {
  const { errors: told, unseen } = isRecord(evidence) ? evidence : { unseen: true };
  const errors = Array.isArray(told) ? told : [];
  if (!isRecord(evidence) || unseen === true) {
    const why = errors.length > 0 ? errors : undefined;
    return { uiVerified: stage('not_applicable', 'pageUnseen', why), checks: [] };
  }
  const isComposed = ui.type === 'composed';
  const talks = !isComposed || evidence.bridgeReady === true;
  const found = Array.isArray(evidence.checks) ? evidence.checks.filter(isRecord) : [];
  const checks = declared.map(({ id, kind }) => ({
    id,
    kind,
    ...judgeAssertion(found.find(one => one.id === id)),
  }));
  if (evidence.loaded === true && talks && errors.length === 0) {
    return { uiVerified: stage('passed', isComposed ? 'pageDrawn' : 'pageLoaded'), checks };
  }
  if (evidence.unverified === true) return { uiVerified: stage('not_applicable', 'pageUnknown'), checks };
  const details = errors.length > 0 ? errors : [stage('failed', 'pageUnfinished').message];
  return { uiVerified: stage('failed', 'pageFailed', details), checks };
}

function judgeAssertion(found?: Record<string, unknown>): VerificationStage {
  if (!found) return stage('not_applicable', 'assertionUnseen');
  if (found.passed === true) return stage('passed', 'assertionPassed');
  const { message } = found;
  return typeof message === 'string' && message
    ? { status: 'failed', message }
    : stage('failed', 'assertionFailed');
}

/** The chat has no browser now, or the user works in it. */
const HAS_NO_BROWSER = ['HOST_NOT_READY', 'HOST_DISCONNECTED', 'USER_TAKEOVER'];

/**
 * Looks at a page in the browser of the chat in which the agent works; null when that can't show it. It tells nothing of
 * what the app does.
 */
async function lookInBrowser(
  appId: string,
  ui: WebUi,
  { chatSessionId, baseUrl }: { chatSessionId: string; baseUrl: string },
): Promise<VerificationStage | null> {
  const { open, request } = await import('../../browser/index.ts');
  try {
    await open(chatSessionId, addressOf(appId, ui, baseUrl));
    const { title, url, status } = (await request(chatSessionId, { kind: 'snapshot' })) as PageSnapshot;
    if (status) throw new Error(`HTTP ${status}`);
    return stage('passed', 'pageSeen', { title, url });
  } catch (error) {
    if (HAS_NO_BROWSER.includes((error as { code?: string }).code ?? '')) return null;
    return stage('failed', 'pageNotShown', undefined, { reason: normalizeError(error).error });
  }
}

function addressOf(appId: string, { source, entry }: WebUi, baseUrl: string): string {
  if (source === 'remote') return entry;
  if (source === 'runtime') return new URL(entry || '/', baseUrl).href;
  return new URL(entry.replace(/^\/+/, ''), `${backendUrl()}/app-runtime/${encodeURIComponent(appId)}/`).href;
}
