import { getJob } from '../../models/job.ts';
import { getStepsForJob } from '../../models/jobSteps.ts';
import { getWorkflowState } from '../../models/workflowState.ts';

/** Where the newest run of a job stands: beside the last step when that at which it was has been deleted behind it. */
export function getWorkflowStatus(jobId: string) {
  const state = getWorkflowState(jobId);
  if (!state) return { jobId, status: 'idle', currentStep: 0, totalSteps: 0 };
  const totalSteps = getJob(jobId) ? getStepsForJob(jobId).length || 1 : 0;
  return {
    jobId,
    status: state.status,
    currentStep: Math.min(state.current_step ?? 0, totalSteps),
    totalSteps,
    startedAt: state.started_at,
    completedAt: state.completed_at,
  };
}
