import { broadcast } from '../../events/sse.ts';
import { runTransaction } from '../../models/db.ts';
import { getJob, setJobStatus } from '../../models/job.ts';
import { createExecution, getExecution, updateExecutionContext } from '../../models/jobExecutions.ts';
import { getStepsForJob } from '../../models/jobSteps.ts';
import { beginWorkflowState } from '../../models/workflowState.ts';
import { type Failure, failed } from '../../shared/failed.ts';
import type { Job, JobStep } from '../../shared/records/jobs.ts';
import { withdraw } from './assignments.ts';
import { failForError } from './engine.ts';
import { inheritedContext } from './launchContext.ts';

interface FoundStep {
  success: true;
  job: Job;
  steps: JobStep[];
  step: JobStep;
  /** Counted from 1. */
  position: number;
}

export function findStep(jobId: string, stepId: string): FoundStep | Failure {
  const job = getJob(jobId);
  if (!job) return failed('Job not found');
  const steps = getStepsForJob(jobId);
  const index = steps.findIndex(({ id }) => id === stepId);
  if (index < 0) return failed('Step not found');
  return { success: true, job, steps, step: steps[index]!, position: index + 1 };
}

/**
 * Stores a decision of the user, ends what the job's agent was doing, and goes on with the run that `change` answers. A
 * run that is left without anybody at work fails; one whose change can't be stored stays as it was.
 */
export async function recover<Answer>(
  { id: jobId, agent }: Job,
  change: () => string | null,
  goOn: (executionId: string | null) => Promise<Answer>,
): Promise<Answer | Failure> {
  let executionId: string | null = null;
  try {
    executionId = runTransaction(change);
    if (executionId) withdraw(jobId);
    return await goOn(executionId);
  } catch (error) {
    console.error('[Workflow] A run could not go on:', error);
    if (executionId) await failForError({ jobId, executionId, agent }, error as Error);
    return failed((error as Error).message);
  }
}

/** Begins a run in the place of an earlier one, which keeps its own end. */
export function succeed(jobId: string, previousId: string | null | undefined, position: number): string {
  const previous = previousId ? getExecution(previousId) : null;
  const { id } = createExecution(jobId, previous?.input_summary, previous && inheritedContext(previous));
  setJobStatus(jobId, 'in-progress');
  beginWorkflowState(jobId, id, position);
  if (previous) updateExecutionContext(previous.id, { replacedByExecutionId: id });
  broadcast('job_updated', { jobId, status: 'in-progress' });
  return id;
}
