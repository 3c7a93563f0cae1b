/*
 * Finds the triggers whose filters name something that was deleted, turns them off and sends a
 * notice for each. An event that reports no deletion ends the search before the triggers are read.
 */
import { t } from '../../i18n/index.ts';
import { listHearingHooks } from '../../models/hooks.ts';
import { notifyUser } from '../../models/notices.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type { EventConfig } from '../../shared/records/hooks.ts';
import { bare } from '../../shared/rules/agentId.ts';
import { changeTrigger } from './triggers.ts';

/** Pauses what waits for something that was deleted, as it would do so for ever, and tells the user. */
export function pauseOrphans(event: string, data: unknown): void {
  const gone = deletedId(event, data);
  if (!gone) return;
  for (const { id, description, config } of listHearingHooks()) {
    const { event: awaited, filters = {} } = (config ?? {}) as Partial<EventConfig>;
    // A trigger on the deletion event itself isn't orphaned by it. The others match by any filter
    // value, whatever its key: a jobId of j1 fits a job_deleted with id j1.
    if (awaited === event || !Object.values(filters).some(value => bare(value) === gone)) continue;
    changeTrigger(id, { enabled: false });
    notifyUser('hook_notice', t('hooks.orphaned', { description }));
  }
}

function deletedId(event: string, data: unknown): string | null {
  if (!isRecord(data)) return null;
  if (event === 'mail_account_updated' && data.deleted) return bare(data.accountId);
  return event.endsWith('_deleted') ? bare(data.id) : null;
}
