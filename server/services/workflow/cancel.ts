/*
 * Cancels a job in two stages: one transaction resets the job, its workflow state and its steps,
 * and only then is the agent stopped and everybody told. The map and the handoff hear of it only
 * if an execution was really cancelled, while the broadcasts and the chat notice go out in either
 * case.
 */
import { broadcast } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import { titleForUsers } from '../../models/appWorkflows.ts';
import { runTransaction } from '../../models/db.ts';
import { getJob, setJobStatus } from '../../models/job.ts';
import { cancelExecution } from '../../models/jobExecutions.ts';
import { getStepsForJob, updateStep } from '../../models/jobSteps.ts';
import { cancelWorkflowState, getWorkflowState } from '../../models/workflowState.ts';
import { type Failure, failed } from '../../shared/failed.ts';
import { resolveAgentDisplayName } from './agents.ts';
import { withdraw } from './assignments.ts';
import { handBack, placeOf, tellMap } from './endings.ts';
import { sendSystemMessageToChat } from './notices.ts';

/** Stops a job, wherever it stands: afterwards it rests. */
export async function cancelJob(jobId: string): Promise<{ success: true } | Failure> {
  const job = getJob(jobId);
  if (!job) return failed('Job not found');
  const executionId = getWorkflowState(jobId)?.execution_id;
  try {
    // One transaction, so that a failure can't leave an idle job with a step still in progress.
    const hasEnded = runTransaction(() => {
      setJobStatus(jobId, 'idle');
      cancelWorkflowState(jobId);
      for (const step of getStepsForJob(jobId)) {
        // Finished and failed steps keep their status; only the interrupted one waits again.
        if (step.status === 'in-progress') updateStep(step.id, { status: 'pending' });
      }
      // The steps are read anew, so the execution gets them as they are after the reset.
      return Boolean(executionId) && cancelExecution(executionId!, getStepsForJob(jobId));
    });
    // Comes after the commit: if storing fails, the agent keeps its work.
    withdraw(jobId);
    if (hasEnded) {
      tellMap(executionId!);
      await handBack(executionId!);
    }

    broadcast('workflow_error', { jobId, error: t('workflow.cancel.broadcast') });
    broadcast('job_updated', { jobId, status: 'idle' });
    const agentName = job.agent && (await resolveAgentDisplayName(job.agent));
    const { currentStep, totalSteps, hasStep } = placeOf(jobId);
    const message = t(hasStep ? 'workflow.cancel.stepMessage' : 'workflow.cancel.message', {
      title: titleForUsers(jobId),
      id: jobId,
      step: currentStep,
      total: totalSteps,
      agent: agentName ? t('workflow.cancel.agentSuffix', { name: agentName }) : '',
    });
    const notice = { title: t('workflow.cancel.title'), message, agentName, currentStep, totalSteps };
    sendSystemMessageToChat(jobId, 'workflow_error', notice, job.agent);
    return { success: true };
  } catch (error) {
    // Errors become a failure answer instead of a rejection, so callers must check `success`.
    console.error('[Workflow] cancelJob error:', (error as Error).message);
    return failed((error as Error).message);
  }
}
