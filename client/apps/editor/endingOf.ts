import type { VerificationResult } from '../../../server/shared/records/apps.ts';
import { translate as t } from '../../shared/i18n.ts';

/** Why a result no longer counts, by the reasons that the backend gives; all others say that the app was changed. */
const REASONS: Record<string, string> = {
  runtime_permission_changed: 'permissions',
  runtime_exited: 'crashed',
  runtime_unhealthy: 'silent',
  runtime_start_failed: 'notStarted',
  content_changed_during_verification: 'meanwhile',
  runtime_changed_during_verification: 'meanwhile',
  // Earlier versions took the end of its programs for a change.
  runtime_stopped: 'earlier',
  runtime_run_changed: 'earlier',
  examined_by_earlier_version: 'earlier',
};

/** Why what was found out about an app no longer holds, for its author; empty while it does. */
export const endingOf = ({ stale, staleReason = '' }: VerificationResult): string =>
  stale ? t(`apps.editor.verifyEnded_${REASONS[staleReason] ?? 'changed'}`) : '';
