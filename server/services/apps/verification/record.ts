import { getJob, updateJob } from '../../../models/job.ts';
import { keepTrying } from '../../../models/keepTrying.ts';
import type { VerificationResult } from '../../../shared/records/apps.ts';

/** Keeps a result with its app. */
export function storeResult(appId: string, result: VerificationResult): void {
  // Others may have written while the app was examined.
  const appMeta = getJob(appId)?.appMeta;
  if (appMeta) updateJob(appId, { appMeta: { ...appMeta, verificationResult: result } });
}

/** How often the results of each app have lost their worth: one that is still being found out loses it, too. */
const losses = new Map<string, number>();

export const lossesOf = (appId: string): number => losses.get(appId) ?? 0;
const countLoss = (appId: string) => losses.set(appId, lossesOf(appId) + 1);

/** Says that the last result no longer describes the app; null when there is none. */
export function invalidate(appId: string, reason = 'verification_invalidated'): VerificationResult | null {
  countLoss(appId);
  return expire(appId, reason);
}

/** The same when that is only noticed now: whoever is examining the app anew may have begun after the change. */
export function expire(appId: string, reason: string): VerificationResult | null {
  const result = getJob(appId)?.appMeta?.verificationResult;
  if (!result) return null;
  const stale: VerificationResult = {
    ...result,
    ready: false,
    deliveryReady: false,
    localReady: false,
    operationalReady: false,
    status: 'unverified',
    stale: true,
    staleReason: reason,
    invalidatedAt: new Date().toISOString(),
  };
  // A program that ends on a full disk must not take others along.
  keepTrying(() => storeResult(appId, stale));
  return stale;
}

/** The programs of the app have failed. A result that says so itself still holds, and tells more. */
export function noteFailedPrograms(appId: string, reason: string): void {
  const isKnown = getJob(appId)?.appMeta?.verificationResult?.runtimeReady?.status === 'failed';
  if (isKnown) countLoss(appId);
  else invalidate(appId, reason);
}
