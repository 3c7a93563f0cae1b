/*
 * Decides whether an app may be exported, and throws a Refusal when it may not. One check goes by
 * the verification of the job, the other validates the finished manifest together with the files
 * in the workspace. Both report their faults through the same helper.
 */
import { existsSync } from 'node:fs';
import { currentLocale, t } from '../../../../i18n/index.ts';
import { getJob } from '../../../../models/job.ts';
import type { AppManifest, VerificationResult } from '../../../../shared/records/apps.ts';
import type { Job } from '../../../../shared/records/jobs.ts';
import { Refusal } from '../../../../shared/refusal.ts';
import { workspaceDir } from '../../../../storage/appWorkspace.ts';
import { disk } from '../../disk/index.ts';
import { checkStatically, latest } from '../../verification/index.ts';

export function existingJob(id: string): Job {
  const job = getJob(id);
  if (!job) throw new Refusal(404, 'Job not found');
  return job;
}

/** What is known of the app as it is now; refused when no package can be made of it. */
export async function examine(job: Job): Promise<VerificationResult> {
  const known = await latest(job.id);
  // A stored result counts only when it is ready and not stale; otherwise the static check runs
  // now.
  const result = known?.ready && !known.stale ? known : await checkStatically(job);
  const { status, details, message } = result.exportable;
  // Without a list of details, the message stands as the single fault.
  if (status !== 'passed') throw faulty('gate', Array.isArray(details) ? details : [message]);
  return result;
}

export async function refuseFaults({ id, appMeta }: Job, manifest: AppManifest): Promise<void> {
  const folder = workspaceDir(id);
  // A manifest with neither page nor runtime has no files to check, even if the folder exists.
  const hasFiles = (manifest.ui || manifest.runtime) && existsSync(folder);
  const options = {
    pkgDir: hasFiles ? folder : undefined,
    skipWorkflowFiles: true,
    importMode: true,
    job: { appMeta },
  };
  const { errors } = await disk.validate(manifest, options, currentLocale());
  if (errors.length > 0) throw faulty('manifestFaults', errors);
}

/**
 * Of seven faults, the first five are named.
 */
const faulty = (why: 'gate' | 'manifestFaults', faults: unknown[]): Refusal =>
  new Refusal(500, t(`appPackage.${why}`, { faults: faults.slice(0, 5).join('；') }), {
    code: 'APP_INVALID',
  });
