import { getJob } from '../../models/job.ts';
import { getExecution } from '../../models/jobExecutions.ts';
import { getWorkflowState } from '../../models/workflowState.ts';

/** The crew whose chat follows the newest run of a job: that which has started it, or else the job's own. */
export function crewOfRun(jobId: string): string | null {
  const runId = getWorkflowState(jobId)?.execution_id;
  const starter = runId && getExecution(runId)?.context?.crewId;
  return starter || getJob(jobId)?.crewId || null;
}
