import { broadcast } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import { runTransaction } from '../../models/db.ts';
import { dropCloseout } from '../../models/executionCloseout.ts';
import { getJob, setJobStatus } from '../../models/job.ts';
import {
  cancelExecution,
  createExecution,
  getExecution,
  updateExecutionContext,
} from '../../models/jobExecutions.ts';
import { archiveStepHistory, getStepsForJob, updateStep } from '../../models/jobSteps.ts';
import { beginWorkflowState, getWorkflowState, setCurrentStep } from '../../models/workflowState.ts';
import type { Job, JobStep } from '../../shared/records/jobs.ts';
import { watchRetriedExecution } from '../map/index.ts';
import { resolveAgentDisplayName, resolveStepAgent } from './agents.ts';
import { withdraw } from './assignments.ts';
import { completeRun, failRun } from './endings.ts';
import { failForError, pursue } from './engine.ts';
import { inheritedContext } from './launchContext.ts';
import { sendSystemMessageToChat } from './notices.ts';

type Failure = { success: false; error: string };
export type RetryAnswer =
  { success: true; stepIndex: number; totalSteps: number; executionId: string } | Failure;
export type SettleAnswer =
  { success: true; action: 'advanced'; nextStep: number } | { success: true; action: 'complete' } | Failure;

const refuse = (error: string): Failure => ({ success: false, error });

/** Runs a step anew, in a run of its own that goes on from there. */
export async function retryStep(
  jobId: string,
  stepId: string,
  note: string | null = null,
): Promise<RetryAnswer> {
  const found = findStep(jobId, stepId);
  if (!found.success) return found;
  const { job, steps, step, position } = found;
  if (step.status !== 'error' && step.status !== 'in-progress') return refuse(t('workflow.retry.onlyError'));
  const agent = resolveStepAgent(step, job);
  if (!agent) return refuse(t('workflow.retry.noAgent'));

  const replace = () => {
    const previousId = getWorkflowState(jobId)?.execution_id;
    // A run that is replaced has not ended, so nobody takes over what it has done.
    if (previousId && cancelExecution(previousId, steps)) dropCloseout(previousId);
    archiveStepHistory(stepId);
    updateStep(stepId, { status: 'pending', output: null });
    return succeed(jobId, previousId, position);
  };
  return recover<RetryAnswer>(jobId, agent, replace, async newId => {
    const executionId = newId!;
    await pursue({ job, executionId, position, agent, note });
    watchRetriedExecution(executionId);
    await announceRetry(job, position, steps.length, agent, note);
    return { success: true, stepIndex: position, totalSteps: steps.length, executionId };
  });
}

export const skipStep = (jobId: string, stepId: string, note: string | null = null) =>
  settleStep(jobId, stepId, 'skip', note);
export const completeStep = (jobId: string, stepId: string, note: string | null = null) =>
  settleStep(jobId, stepId, 'completeStep', note);

/** The user decides how a step has ended; the run goes on behind it, in a new one when it had ended. */
async function settleStep(
  jobId: string,
  stepId: string,
  decision: 'skip' | 'completeStep',
  note: string | null,
): Promise<SettleAnswer> {
  const found = findStep(jobId, stepId);
  if (!found.success) return found;
  const { job, steps, step, position } = found;
  const next = steps[position];

  const settle = () => {
    const running = reopen(jobId);
    const status = decision === 'skip' ? 'skipped' : 'completed';
    updateStep(step.id, { status, output: note || t(`workflow.${decision}.output`) });
    if (running && next) setCurrentStep(jobId, position + 1);
    return running;
  };
  const settled: SettleAnswer = next
    ? { success: true, action: 'advanced', nextStep: position + 1 }
    : { success: true, action: 'complete' };
  return recover(jobId, job.agent, settle, async executionId => {
    // Steps can also be settled while the job rests.
    if (!executionId) return settled;
    const agent = next ? resolveStepAgent(next, job) : job.agent;
    const run = { jobId, executionId, agent };
    if (!next) {
      await completeRun(run);
    } else if (!agent) {
      const error = t('workflow.retry.noAgent');
      await failRun(run, error);
      return refuse(error);
    } else {
      announceSettled(job, decision, position, steps.length, agent);
      await pursue({ job, executionId, position: position + 1, agent });
    }
    watchRetriedExecution(executionId);
    return settled;
  });
}

/**
 * Stores a decision of the user, ends what the job's agent was doing, and goes on. A run that is left without anybody
 * at work fails; one whose change can't be stored stays as it was.
 */
async function recover<Answer>(
  jobId: string,
  agent: string | null,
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
    return refuse((error as Error).message);
  }
}

type Found = { success: true; job: Job; steps: JobStep[]; step: JobStep; position: number };

function findStep(jobId: string, stepId: string): Found | Failure {
  const job = getJob(jobId);
  if (!job) return refuse('Job not found');
  const steps = getStepsForJob(jobId);
  const index = steps.findIndex(({ id }) => id === stepId);
  if (index < 0) return refuse('Step not found');
  return { success: true, job, steps, step: steps[index]!, position: index + 1 };
}

/** The run that goes on, a new one where the last had failed or was cancelled; null for a job that rests. */
function reopen(jobId: string): string | null {
  const state = getWorkflowState(jobId);
  if (!state || state.status === 'completed') return null;
  return state.status === 'running'
    ? state.execution_id
    : succeed(jobId, state.execution_id, state.current_step);
}

/** Begins a run in the place of an earlier one, which keeps its own end. */
function succeed(jobId: string, previousId: string | null | undefined, position: number): string {
  const previous = previousId ? getExecution(previousId) : null;
  const { id } = createExecution(jobId, previous?.input_summary, previous && inheritedContext(previous));
  setJobStatus(jobId, 'in-progress');
  beginWorkflowState(jobId, id, position);
  if (previous) updateExecutionContext(previous.id, { replacedByExecutionId: id });
  broadcast('job_updated', { jobId, status: 'in-progress' });
  return id;
}

async function announceRetry(job: Job, step: number, total: number, agent: string, note: string | null) {
  const agentName = await resolveAgentDisplayName(agent);
  broadcast('workflow_step_advanced', { jobId: job.id, currentStep: step, totalSteps: total });
  const message = t(note ? 'workflow.retry.messageNote' : 'workflow.retry.message', {
    title: job.title,
    step,
    total,
    agent: agentName,
  });
  const title = t(note ? 'workflow.retry.titleNote' : 'workflow.retry.title');
  const notice = { title, message, agentName, currentStep: step, totalSteps: total };
  sendSystemMessageToChat(job.id, 'workflow_retry', notice, agent);
}

function announceSettled(
  { id: jobId, title }: Job,
  decision: 'skip' | 'completeStep',
  step: number,
  total: number,
  agent: string,
): void {
  const place = { currentStep: step + 1, totalSteps: total };
  broadcast('workflow_step_advanced', { jobId, ...place });
  const message = t(`workflow.${decision}.message`, { title, step, next: step + 1, total });
  const notice = { title: t(`workflow.${decision}.title`), message, ...place };
  sendSystemMessageToChat(jobId, 'workflow_step', notice, agent);
}
