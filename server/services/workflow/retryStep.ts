/*
 * Replaces the run of a job with a new one that begins at a chosen step. retryStep checks
 * everything that can be refused before it writes, then hands recover two functions: replaceRun,
 * which stores the change in one transaction, and a second that puts the agent to work and tells
 * the clients. An error in the first leaves the old run as it was, and one in the second fails the
 * new run.
 */
import { broadcast } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import { titleForUsers } from '../../models/appWorkflows.ts';
import { dropCloseout } from '../../models/executionCloseout.ts';
import { cancelExecution } from '../../models/jobExecutions.ts';
import { archiveStepHistory, updateStep } from '../../models/jobSteps.ts';
import { getWorkflowState } from '../../models/workflowState.ts';
import { type Failure, failed } from '../../shared/failed.ts';
import type { Job } from '../../shared/records/jobs.ts';
import { watchRetriedExecution } from '../map/index.ts';
import { resolveAgentDisplayName, resolveStepAgent } from './agents.ts';
import { pursue } from './engine.ts';
import { sendSystemMessageToChat } from './notices.ts';
import { findStep, recover, succeed } from './recovery.ts';
import { getWorkflowStatus } from './status.ts';
import { addNote } from './stepNotes.ts';

/**
 * These are statuses of a step, those in STOPPED are statuses of the run.
 */
const BEGUN = ['error', 'in-progress'];
const STOPPED = ['error', 'cancelled'];

/**
 * Despite its name, stepIndex counts from 1.
 */
type Answer = { success: true; stepIndex: number; totalSteps: number; executionId: string } | Failure;

/** Runs a step anew, in a run of its own that goes on from there. */
export async function retryStep(jobId: string, stepId: string, note: string | null = null): Promise<Answer> {
  const found = findStep(jobId, stepId);
  if (!found.success) return found;
  const { job, steps, step, position } = found;
  // A completed step of a run that is still going is refused. A pending step 2 passes if the run
  // was cancelled while at step 2.
  if (!BEGUN.includes(step.status) && !hasStoppedAt(jobId, position))
    return failed(t('workflow.retry.onlyError'));
  const agent = resolveStepAgent(step, job);
  if (!agent) return failed(t('workflow.retry.noAgent'));

  const replaceRun = () => {
    // Read before succeed, which begins a new workflow state for the job.
    const previousId = getWorkflowState(jobId)?.execution_id;
    // A run that is replaced has not ended, so nobody takes over what it has done.
    if (previousId && cancelExecution(previousId, steps)) dropCloseout(previousId);
    // Has to precede the update, which clears the output that belongs in the history.
    archiveStepHistory(stepId);
    updateStep(stepId, { status: 'pending', output: null });
    const nextId = succeed(jobId, previousId, position);
    // The note is stored under the id of the new run, so it can only follow succeed.
    if (note) addNote(nextId, step, note);
    return nextId;
  };
  return recover<Answer>(job, replaceRun, async newId => {
    // replaceRun returns an id whenever it doesn't throw, so null can't arrive here.
    const executionId = newId!;
    await pursue({ job, executionId, position, agent });
    watchRetriedExecution(executionId);
    await announce(job, position, steps.length, agent, note);
    return { success: true, stepIndex: position, totalSteps: steps.length, executionId };
  });
}

/** The step of a stopped run may look like any other: its agent was stopped, or the one before it deleted. */
function hasStoppedAt(jobId: string, position: number): boolean {
  // Both must hold: a stopped run can be taken up only at the step where it stood.
  const { status, currentStep } = getWorkflowStatus(jobId);
  return STOPPED.includes(status) && currentStep === position;
}

async function announce(job: Job, step: number, total: number, agent: string, note: string | null) {
  const agentName = await resolveAgentDisplayName(agent);
  broadcast('workflow_step_advanced', { jobId: job.id, currentStep: step, totalSteps: total });
  const message = t(note ? 'workflow.retry.messageNote' : 'workflow.retry.message', {
    title: titleForUsers(job.id),
    step,
    total,
    agent: agentName,
  });
  const title = t(note ? 'workflow.retry.titleNote' : 'workflow.retry.title');
  const notice = { title, message, agentName, currentStep: step, totalSteps: total };
  sendSystemMessageToChat(job.id, 'workflow_retry', notice, agent);
}
