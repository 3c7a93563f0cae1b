import { getJob } from '../../../models/job.ts';
import type { VerificationResult } from '../../../shared/records/apps.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { isWebsiteInFrame, normalizeUi } from '../manifest/index.ts';
import { contentRevision, earlierRevision, revisionWithNotes } from './content.ts';
import { expire, storeResult } from './record.ts';

/** The last result, which is stale as soon as the app is no longer what was examined; null before the first one. */
export async function latest(appId: string): Promise<VerificationResult | null> {
  const job = getJob(appId);
  const result = job?.appMeta?.verificationResult ?? null;
  if (!job || !result || result.stale) return result;
  const revision = await contentRevision(job);
  const isSame = revision === result.contentRevision;
  const hadNotes = !isSame && (await revisionWithNotes(job)) === result.contentRevision;
  const isEarlier = !isSame && !hadNotes && (await earlierRevision(job)) === result.contentRevision;
  const now = getJob(appId)?.appMeta?.verificationResult ?? null;
  // It may have been examined anew in the meantime.
  if (now?.checkedAt !== result.checkedAt || now.stale || isSame) return now;
  if (!isEarlier && !hadNotes) return expire(appId, 'content_changed');
  if (isEarlier && (!result.ready || isWebsite(job))) return expire(appId, 'examined_by_earlier_version');
  storeResult(appId, { ...result, contentRevision: revision });
  return getJob(appId)?.appMeta?.verificationResult ?? null;
}

/** Earlier versions believed that a website is there when its frame has loaded. */
const isWebsite = ({ appMeta }: Job) => isWebsiteInFrame(normalizeUi(appMeta?.ui, appMeta?.runtime));
