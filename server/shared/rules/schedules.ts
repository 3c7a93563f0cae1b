import type { Job } from '../records/jobs.ts';

/** Whether the schedule of a job starts no runs, as the user has paused it on the page of its mini app. */
export const isSchedulePaused = ({ type, appMeta }: Pick<Job, 'type' | 'appMeta'>): boolean =>
  type === 'recurring' && (appMeta?.paused === true || Number(appMeta?.paused) === 1);
