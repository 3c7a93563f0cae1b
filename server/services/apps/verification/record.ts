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

/** Says that the last result no longer describes the app; null when there is none. */
export function invalidate(appId: string, reason = 'verification_invalidated'): VerificationResult | null {
  losses.set(appId, lossesOf(appId) + 1);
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
