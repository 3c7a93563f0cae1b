import type { Job } from '../../../server/shared/records/jobs.ts';
import { translate as t } from '../../shared/i18n.ts';
import { formatTime } from '../times.ts';

/** What the card of a job says first: whether it runs, or what became of its last run. */
export function bannerOf({ status, lastExecution }: Job): { state?: 'run' | 'bad'; text: string } {
  if (status === 'in-progress') return { state: 'run', text: t('board.status.runningBanner') };
  if (status === 'error' || lastExecution?.status === 'error') {
    return { state: 'bad', text: t('board.status.blockedBanner') };
  }
  const startedAt = lastExecution?.started_at;
  if (!startedAt) return { text: t('board.status.neverRun') };
  return { text: t('board.status.lastRunAt', { time: formatTime(startedAt, 'banner') || startedAt }) };
}
