import type { Job } from '../../../server/shared/records/jobs.ts';
import { translate as t } from '../../shared/i18n.ts';
import { formatTime } from '../../shared/times.ts';
import { stateOfJob } from '../detail/statuses.ts';

/** What the card of a job says first: whether it runs, or what became of its last run. */
export function bannerOf(job: Job): { state?: 'run' | 'bad'; text: string } {
  const state = stateOfJob(job);
  if (state === 'running') return { state: 'run', text: t('board.status.runningBanner') };
  if (state === 'error') return { state: 'bad', text: t('board.status.error') };
  const startedAt = job.lastExecution?.started_at;
  if (!startedAt) return { text: t('board.status.neverRun') };
  const lastRun = t('board.status.lastRunAt', { time: formatTime(startedAt, 'banner') || startedAt });
  return { text: state === 'cancelled' ? `${lastRun} · ${t('board.status.cancelled')}` : lastRun };
}
