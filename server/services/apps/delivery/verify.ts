import { joinFaults, t } from '../../../i18n/index.ts';
import { getJob } from '../../../models/job.ts';
import { isText } from '../../../shared/isText.ts';
import type { AppRuntime } from '../../../shared/records/appRuntime.ts';
import type { AppUi, VerificationResult, VerificationStage } from '../../../shared/records/apps.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { checksOf } from '../../../shared/rules/appChecks.ts';
import { normalizeRuntime, normalizeUi } from '../manifest/index.ts';
import { ensureRunning, status } from '../programs/index.ts';
import { checkStatically, contentRevision, lossesOf, storeResult } from '../verification/index.ts';
import { judgeChecks, runBusinessChecks } from './checks.ts';
import { tryPackage } from './package.ts';
import { lookAtPage, type PageFindings, type PageWish } from './page.ts';
import { stage } from './stage.ts';

interface VerifyWish extends PageWish {
  /** `local`: whether it works here; `full`: also whether its package works elsewhere. */
  mode: 'local' | 'full';
  /** Nobody can see a page where this is done. */
  skipUi?: boolean;
  /** The programs run on afterwards. */
  hold?: boolean;
}

/** Finds out whether an app works, and keeps the result with it. It holds for the app as it is now, and this start of it. */
export async function verify(job: Job, wish: VerifyWish): Promise<VerificationResult> {
  const { mode, skipUi = false } = wish;
  const revision = await contentRevision(job);
  const found = await checkStatically(job);
  const isSaved = found.saved.status === 'passed';
  const runtime = normalizeRuntime(job.appMeta?.runtime);
  const ui = normalizeUi(job.appMeta?.ui, job.appMeta?.runtime);

  const runtimeReady = runtime && isSaved ? await startPrograms(job, wish.hold) : found.runtimeReady;
  const losses = lossesOf(job.id);
  const declared = checksOf(job.appMeta?.verification).filter(({ kind }) => !skipUi || kind !== 'ui');
  const page = skipUi || !ui ? null : await findPage(job, ui, wish, isSaved, runtimeReady);
  const results = [...(isSaved ? await runBusinessChecks(job) : []), ...(page?.checks ?? [])];
  const businessReady = judgeChecks(declared, results);
  const runtimeRunId = runtime ? status(job).runId : null;

  const hasPassed = ({ status }: VerificationStage) => status === 'passed';
  const passedAll = declared.every(({ id }) => results.some(result => result.id === id && hasPassed(result)));
  const operationalReady =
    isSaved && (!runtime || hasPassed(runtimeReady)) && (skipUi ? passedAll : hasPassed(businessReady));
  const uiVerified = page?.uiVerified ?? found.uiVerified;
  const worksHere = operationalReady && (!ui || hasPassed(uiVerified));

  const packed = mode === 'full' && worksHere ? await tryPackage(job, found.cleanImport) : null;
  const { exportable, cleanImport } = packed ?? {
    exportable: stage('not_applicable', 'noPackage'),
    cleanImport: found.cleanImport,
  };
  // What never ran can't have changed: a page that is looked at tries to start it again.
  const hasRun = !runtime || hasPassed(runtimeReady);
  const staleReason = await changeSince(job, revision, hasRun ? losses : null);
  const localReady = worksHere && !staleReason;
  const ready = mode === 'full' && localReady && hasPassed(exportable) && hasPassed(cleanImport);
  const stages = { saved: found.saved, runtimeReady, uiVerified, businessReady, exportable, cleanImport };
  const hasFailed = Object.values(stages).some(({ status }) => status === 'failed');
  const selfContained = isSelfContained(runtime);
  const result: VerificationResult = {
    appId: job.id,
    verificationKind: mode,
    ...stages,
    warnings: found.warnings,
    availability: found.availability,
    businessChecks: results,
    runtimeRunId,
    operationalReady,
    localReady,
    selfContained,
    deliveryLabel: t(`appVerification.${selfContained ? 'selfContained' : 'needsOthers'}`),
    contentRevision: revision,
    stale: staleReason !== null,
    ...(staleReason && { staleReason }),
    deliveryReady: ready,
    ready,
    status: ready ? 'ready' : hasFailed ? 'failed' : 'unverified',
    ...(!ready && { reason: staleReason ?? whyNot(mode, localReady, [runtimeReady, uiVerified]) }),
    checkedAt: new Date().toISOString(),
  };
  if (!isLessThanKnown(result, wish)) storeResult(job.id, result);
  return result;
}

/** An agent to whom nobody could show the page has found out less than a proof says that still holds. */
function isLessThanKnown(
  { appId, uiVerified, status, stale, contentRevision }: VerificationResult,
  { chatSessionId }: VerifyWish,
) {
  const isUnseen = chatSessionId !== undefined && uiVerified.status === 'not_applicable';
  const known = getJob(appId)?.appMeta?.verificationResult;
  return (
    isUnseen && status === 'unverified' && !stale && known?.ready && known.contentRevision === contentRevision
  );
}

/** Without its programs or its page, nothing else of an app can work: then the reason is theirs. */
function whyNot(mode: VerifyWish['mode'], localReady: boolean, vital: VerificationStage[]): string {
  if (localReady) return t(`appVerification.${mode === 'local' ? 'onlyHere' : 'notElsewhere'}`);
  const failed = vital.find(({ status }) => status === 'failed');
  const reasons = Array.isArray(failed?.details) ? failed.details.filter(isText) : [];
  return joinFaults(reasons) || failed?.message || t('appVerification.notHere');
}

async function startPrograms(job: Job, hold?: boolean): Promise<VerificationStage> {
  const { status, baseUrl, runId, components, error, errorDetail, availability } = await ensureRunning(job, {
    hold,
    asStored: true,
  });
  if (status === 'running') return stage('passed', 'programsReady', { baseUrl, runId, components });
  const details = errorDetail ?? availability ?? undefined;
  return error ? { status: 'failed', message: error, details } : stage('failed', 'programsNotReady', details);
}

/** Looks at the page, unless that can't be there. */
async function findPage(
  job: Job,
  ui: AppUi,
  wish: VerifyWish,
  isSaved: boolean,
  runtimeReady: VerificationStage,
): Promise<PageFindings> {
  const unseen = (why: 'pageWithoutPrograms' | 'pageUnsaved') => ({
    uiVerified: stage('not_applicable', why),
    checks: [],
  });
  const isServed = ui.type === 'web' && ui.source === 'runtime';
  if (isServed && runtimeReady.status !== 'passed') return unseen('pageWithoutPrograms');
  return isSaved ? lookAtPage(job, ui, wish) : unseen('pageUnsaved');
}

/** Why the result no longer describes the app; null when that is still what was examined. */
async function changeSince({ id }: Job, revision: string, losses: number | null): Promise<string | null> {
  const now = getJob(id);
  if (!now || (await contentRevision(now)) !== revision) return 'content_changed_during_verification';
  return losses === null || lossesOf(id) === losses ? null : 'runtime_changed_during_verification';
}

/** Whether a package needs nothing that it doesn't bring. */
function isSelfContained(runtime: AppRuntime | null): boolean {
  if (!runtime) return true;
  const packages = runtime.processes.flatMap(process => Object.values(process.packages ?? {}));
  return (
    !runtime.external?.length &&
    packages.every(declared => !declared?.external && declared?.system !== true) &&
    runtime.processes.every(({ profile }) => profile !== 'generic')
  );
}
