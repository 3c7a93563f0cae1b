import { jobToStart } from '../../models/appWorkflows.ts';
import { getAllJobs } from '../../models/job.ts';
import { everyMinute } from '../../shared/everyMinute.ts';
import type { Job } from '../../shared/records/jobs.ts';
import { isOnDayOf, isTimeFor, localMinute, readStoredTime } from '../../shared/rules/localTime.ts';

const WORKDAYS = [1, 2, 3, 4, 5];

type Start = (jobId: string) => Promise<{ success: boolean; error?: string }>;

/** Starts recurring jobs in the minutes of their schedules, until the returned function is called. */
export function startScheduler(start: Start): () => void {
  return everyMinute(now => void startDueJobs(start, now));
}

async function startDueJobs(start: Start, now: Date): Promise<void> {
  try {
    for (const { id, title } of getAllJobs().filter(job => isDue(job, now))) {
      console.log(`[Scheduler] Triggering recurring job: ${title} (${id})`);
      const { success, error } = await start(jobToStart(id)).catch(reason => ({
        success: false,
        error: reason.message,
      }));
      if (!success) console.warn(`[Scheduler] Failed to start job ${id}:`, error ?? 'unknown');
    }
  } catch (error) {
    console.error('[Scheduler] Error in checkAndRun:', (error as Error).message);
  }
}

/** Whether the schedule wants a run to begin in this minute of the local time, and none has. */
export function isDue(job: Job, now: Date): boolean {
  const { appMeta, scheduleType, scheduleTimes, scheduleDays } = job;
  const isPaused = appMeta?.paused === true || Number(appMeta?.paused) === 1;
  if (job.type !== 'recurring' || job.status === 'in-progress' || isPaused) return false;
  if (!isTimeFor(scheduleTimes, now) || hasBegunIn(now, job.lastExecution)) return false;
  if (!scheduleType || scheduleType === 'daily') return true;
  return isOnDayOf(scheduleDays.length > 0 ? scheduleDays : WORKDAYS, now);
}

/** The backend may have started again since, and in autumn an hour comes twice. */
function hasBegunIn(now: Date, run: Job['lastExecution']): boolean {
  const startedAt = readStoredTime(run?.started_at);
  return startedAt !== null && localMinute(startedAt) === localMinute(now);
}
