import { nextNews } from '../../../events/nextNews.ts';
import { getJob } from '../../../models/job.ts';
import { getExecution } from '../../../models/jobExecutions.ts';
import { getWorkflowState } from '../../../models/workflowState.ts';
import type { JobExecution } from '../../../shared/records/jobs.ts';

/** Longer than a step may be worked on. */
const MAX_WAIT_MS = 90 * 60_000;
/** Nobody has to be told of every end: it is looked at now and then, too. */
const LOOK_MS = 5000;

/** The user has stopped the job, while it ran for a row or for somebody else. */
export class JobStopped extends Error {}

/** Waits until a job can be started. */
export async function waitForJob(jobId: string): Promise<void> {
  let wasRunning = false;
  await lookUntil(`job ${jobId} still in-progress`, () => {
    const job = getJob(jobId);
    if (!job) throw new Error(`job disappeared: ${jobId}`);
    if (job.status !== 'in-progress') {
      const isStopped = wasRunning && getWorkflowState(jobId)?.status === 'cancelled';
      if (isStopped) throw new JobStopped(`job stopped: ${jobId}`);
      return job;
    }
    wasRunning = true;
    return null;
  });
}

/** Waits for the end of a run, or of the one that goes on in its place. */
export function waitForExecution(executionId: string): Promise<JobExecution> {
  const left = new Set<string>();
  let id = executionId;
  return lookUntil(`execution ${executionId} still running`, () => {
    for (;;) {
      const run = getExecution(id);
      if (!run) throw new Error(`execution not found: ${id}`);
      const next = run.context?.replacedByExecutionId;
      if (!next) return run.status === 'running' ? null : run;
      left.add(id);
      if (left.has(next)) throw new Error(`execution replacement cycle: ${next}`);
      id = next;
    }
  });
}

/**
 * Waits until the agent on duty has looked at the result of a run, if one is to; answers why it won't have it, or null when
 * it is fine.
 */
export async function waitForLook(executionId: string): Promise<string | null> {
  const isOpen = ({ closeout_status: status }: JobExecution) => status === 'pending' || status === 'awaiting';
  const look = () => {
    const run = getExecution(executionId);
    return run && isOpen(run) ? null : { run };
  };
  try {
    const { run } = await lookUntil(`closeout of execution ${executionId} still awaited`, look);
    return run?.closeout_status === 'attention' ? (run.closeout_message ?? '') : null;
  } catch (error) {
    return (error as Error).message;
  }
}

/** Looks until there is something: whenever a job has changed, and every few seconds. */
async function lookUntil<Found>(what: string, look: () => Found | null): Promise<Found> {
  const deadline = Date.now() + MAX_WAIT_MS;
  for (;;) {
    const found = look();
    if (found !== null) return found;
    if (Date.now() > deadline) throw new Error(`row wait timeout: ${what}`);
    await jobChange();
  }
}

/** Until a job or a run has changed, or some seconds have passed. */
export const jobChange = (): Promise<void> =>
  nextNews(['job_updated', 'job_deleted', 'map_execution_updated'], LOOK_MS);
