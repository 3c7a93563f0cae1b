import { getJob } from '../../../models/job.ts';
import type { VerificationResult } from '../../../shared/records/apps.ts';
import { status } from '../programs/index.ts';
import { contentRevision } from './content.ts';
import { invalidate } from './record.ts';

/** The last result, which is stale as soon as the app is no longer what was examined; null before the first one. */
export async function latest(appId: string): Promise<VerificationResult | null> {
  const job = getJob(appId);
  const result = job?.appMeta?.verificationResult ?? null;
  if (!job || !result || result.stale) return result;
  if (job.appMeta?.runtime && result.runtimeRunId && status(job).runId !== result.runtimeRunId) {
    return invalidate(appId, 'runtime_run_changed');
  }
  const revision = await contentRevision(job);
  const now = getJob(appId)?.appMeta?.verificationResult ?? null;
  // It may have been examined anew in the meantime.
  if (now?.checkedAt !== result.checkedAt || revision === result.contentRevision) return now;
  return invalidate(appId, 'content_changed');
}
