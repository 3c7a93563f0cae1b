/*
 * Runs the disk validation over an app's manifest and workspace and turns its findings into a full
 * VerificationResult, without starting any program. One list of errors decides `saved`,
 * `exportable` and `status` together, while the stages that would need a running app are reported
 * as not applicable.
 */
import { currentLocale, t } from '../../../i18n/index.ts';
import type { VerificationResult, VerificationStage } from '../../../shared/records/apps.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { workspaceDir } from '../../../storage/appWorkspace.ts';
import { disk } from '../disk/index.ts';
import { manifestOf } from './content.ts';

/** Whether a package could be made of the app. It says nothing about whether the app works, and isn't kept. */
export async function checkStatically(
  job: Job,
  machine: { platform?: string; arch?: string } = {},
): Promise<VerificationResult> {
  const manifest = manifestOf(job);
  const { appMeta } = job;
  const options = {
    pkgDir: workspaceDir(job.id),
    skipWorkflowFiles: true,
    importMode: true,
    job: { appMeta },
  };
  // Without a `machine`, neither platform nor arch is passed on, and what counts then is up to
  // `validate`.
  const { errors, warnings, availability } = await disk.validate(
    manifest,
    { ...options, ...machine },
    currentLocale(),
  );
  // `text` is the last part of a translation key, not the message itself. The `details` key is
  // left out altogether when there is nothing to tell.
  const stage = (
    status: VerificationStage['status'],
    text: string,
    details?: unknown,
  ): VerificationStage => ({
    status,
    message: t(`appVerification.${text}`),
    ...(details !== undefined && { details }),
  });
  // Warnings don't count: no errors and three warnings still make a sound app.
  const isSound = errors.length === 0;
  const exportable = isSound ? stage('passed', 'canPack') : stage('failed', 'cannotPack', errors);
  // The four ready flags stay false even for a sound app, whose status is `unverified` and not a
  // success.
  return {
    appId: job.id,
    verificationKind: 'static',
    saved: isSound ? stage('passed', 'savedWell') : stage('failed', 'savedBadly', errors),
    runtimeReady: stage('not_applicable', manifest.runtime ? 'notStarted' : 'noPrograms'),
    uiVerified: stage('not_applicable', manifest.ui ? 'pageNotSeen' : 'noPage'),
    businessReady: stage('not_applicable', 'noChecksRun'),
    exportable,
    cleanImport: stage('not_applicable', 'notImported'),
    warnings,
    availability,
    operationalReady: false,
    localReady: false,
    deliveryReady: false,
    ready: false,
    stale: false,
    status: isSound ? 'unverified' : 'failed',
    reason: isSound ? t('appVerification.onlyStatic') : exportable.message,
    checkedAt: new Date().toISOString(),
  };
}
