import { t } from '../../i18n/index.ts';
import type { VerificationResult } from '../../shared/records/apps.ts';
import type { Job } from '../../shared/records/jobs.ts';
import { Refusal } from '../../shared/refusal.ts';

interface VerifyWish {
  mode: 'local' | 'full';
  uiEvidence?: unknown;
  hold?: boolean;
}

/** Proves that the app works, for which its programs have to run. */
export async function verify(_job: Job, _wish: VerifyWish): Promise<VerificationResult> {
  throw new Refusal(400, t('api.apps.programsUnavailable'), { code: 'RUNTIME_UNAVAILABLE' });
}
