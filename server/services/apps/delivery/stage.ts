import { t } from '../../../i18n/index.ts';
import type texts from '../../../i18n/locales/zh-CN/appVerification.ts';
import type { VerificationStage } from '../../../shared/records/apps.ts';

export type StageText = keyof typeof texts;

/** How one part of a verification has ended, in words of the catalogue. */
export const stage = (
  status: VerificationStage['status'],
  why: StageText,
  details?: unknown,
  params?: Record<string, unknown>,
): VerificationStage => ({
  status,
  message: t(`appVerification.${why}`, params),
  ...(details !== undefined && { details }),
});

/** What became of one check that the app declares. */
export interface CheckResult extends VerificationStage {
  id: string;
  kind: string;
}
