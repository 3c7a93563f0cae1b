import { jobToStart } from '../../models/appWorkflows.ts';
import { getAllJobs } from '../../models/job.ts';
import { listStarts } from '../../models/jobExecutions.ts';
import { everyMinute } from '../../shared/everyMinute.ts';
import type { Job } from '../../shared/records/jobs.ts';
import { hasBegunIn, isOnDayOf, isTimeFor } from '../../shared/rules/localTime.ts';
import { isSchedulePaused } from '../../shared/rules/schedules.ts';

const WORKDAYS = [1, 2, 3, 4, 5];
/** No clock is set back further. */
const LONGEST_SHIFT_MS = 3 * 60 * 60_000;

type Start = (jobId: string) => Promise<{ success: boolean; error?: string }>;

/** Starts recurring jobs in the minutes of their schedules, until the returned function is called. */
export function startScheduler(start: Start): () => void {
  return everyMinute(now => void startDueJobs(start, now));
}

async function startDueJobs(start: Start, now: Date): Promise<void> {
  try {
    const since = new Date(now.getTime() - LONGEST_SHIFT_MS);
    const isDueNow = (job: Job) => isDue(job, now, () => listStarts(jobToStart(job.id), since));
    for (const { id, title } of getAllJobs().filter(isDueNow)) {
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

/**
 * Whether the schedule wants a run to begin in this minute of the local time, and none has: the backend may have started again
 * since, and in autumn an hour comes twice.
 */
export function isDue(
  job: Job,
  now: Date,
  listStartTimes: () => (string | undefined)[] = () => [job.lastExecution?.started_at],
): boolean {
  const { scheduleType, scheduleTimes, scheduleDays } = job;
  if (job.type !== 'recurring' || job.status === 'in-progress' || isSchedulePaused(job)) return false;
  if (!isTimeFor(scheduleTimes, now) || hasBegunIn(now, listStartTimes())) return false;
  if (!scheduleType || scheduleType === 'daily') return true;
  return isOnDayOf(scheduleDays.length > 0 ? scheduleDays : WORKDAYS, now);
}
