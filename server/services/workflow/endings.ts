import { broadcast } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import { getByWorkflowJob, titleForUsers } from '../../models/appWorkflows.ts';
import { runTransaction } from '../../models/db.ts';
import { setJobStatus } from '../../models/job.ts';
import {
  completeExecution,
  failExecution,
  finalOutput,
  getExecution,
  updateExecutionContext,
} from '../../models/jobExecutions.ts';
import { getStepsForJob, updateStep } from '../../models/jobSteps.ts';
import { forgetActions } from '../../models/stepActions.ts';
import { endWorkflowState, getWorkflowState } from '../../models/workflowState.ts';
import type { JobStep } from '../../shared/records/jobs.ts';
import { readableReply } from '../../shared/rules/messages/workflowReply.ts';
import { onExecutionTerminal } from '../map/index.ts';
import { resolveAgentDisplayName } from './agents.ts';
import { assignmentOf, type Run, withdraw } from './assignments.ts';
import { sendSystemMessageToChat } from './notices.ts';
import { keepWords } from './stepWords.ts';

/** What a notice tells of a result. */
const MAX_RESULT_CHARS = 4000;

/** Ends a run that can't go on, after a `reply` if there is one; false when it isn't the job's current one any more. */
export async function failRun(run: Run, error: string, reply?: string): Promise<boolean> {
  const { jobId, executionId } = run;
  try {
    if (!runTransaction(() => storeFailure(run, error, reply))) return false;
  } catch (cause) {
    console.error('[Workflow] Failed to update status:', (cause as Error).message);
    // The disk may be full: the patrol ends runs that nobody works on.
    if (assignmentOf(jobId)?.executionId === executionId) withdraw(jobId);
    return false;
  }
  withdraw(jobId);

  tellFailure(run, error, run.agent && (await resolveAgentDisplayName(run.agent)));
  broadcast('workflow_error', { jobId, error });
  tellMap(executionId);
  broadcast('job_updated', { jobId, status: 'idle' });
  await handBack(executionId);
  return true;
}

/** Tells the user in the chat that a run has failed, and why. */
export function tellFailure(
  { jobId, agent }: Pick<Run, 'jobId' | 'agent'>,
  error: string,
  agentName: string | null,
): void {
  const title = titleForUsers(jobId) || jobId;
  const { currentStep, totalSteps, hasStep } = placeOf(jobId);
  const stepInfo = hasStep
    ? t('workflow.error.stepInfo', { title, step: currentStep, total: totalSteps })
    : t('workflow.error.jobInfo', { title, id: jobId });
  const suffix = agentName ? t('workflow.error.agentSuffix', { name: agentName }) : '';
  const message = t('workflow.error.message', { stepInfo, agent: suffix, error });
  const notice = { title: t('workflow.error.title'), message, agentName, currentStep, totalSteps };
  sendSystemMessageToChat(jobId, 'workflow_error', notice, agent);
}

/** What stays of a failure; false when the run isn't the job's current one. */
export function storeFailure(
  { jobId, executionId }: Omit<Run, 'agent'>,
  error: string,
  reply?: string,
): boolean {
  if (!endWorkflowState(jobId, executionId, 'error')) return false;
  setJobStatus(jobId, 'idle');
  const step = currentStepOf(jobId);
  if (step && reply) keepWords(step.id, 'error', reply);
  else if (step) updateStep(step.id, { status: 'error' });
  updateExecutionContext(executionId, { executionError: error });
  failExecution(executionId, getStepsForJob(jobId));
  return true;
}

/**
 * Ends a run whose work is done, with the reply that has ended it if there is one; false when it isn't the job's
 * current run any more. Throws if that can't be stored.
 */
export async function completeRun(run: Run, reply: string | null = null): Promise<boolean> {
  const { jobId, executionId, agent } = run;
  const isStored = runTransaction(() => {
    if (!endWorkflowState(jobId, executionId, 'completed')) return false;
    setJobStatus(jobId, 'done');
    if (reply !== null) {
      const step = currentStepOf(jobId);
      if (step) keepWords(step.id, 'completed', reply);
      updateExecutionContext(executionId, { finalOutput: reply });
    }
    completeExecution(executionId, getStepsForJob(jobId));
    forgetActions(jobId);
    return true;
  });
  if (!isStored) return false;
  withdraw(jobId);

  broadcast('workflow_completed', { jobId });
  tellMap(executionId);
  broadcast('job_updated', { jobId, status: 'done' });
  const jobTitle = titleForUsers(jobId);
  // The board doesn't show the workflows of mini apps.
  const app = getByWorkflowJob(jobId);
  const notice = {
    title: t('workflow.complete.title'),
    message: t('workflow.complete.message', { title: jobTitle || jobId, id: jobId }),
    agentName: agent && (await resolveAgentDisplayName(agent)),
    action: 'view-job-history',
    jobId,
    jobTitle,
    result: readableReply(lastWords(jobId) ?? reply ?? '').slice(0, MAX_RESULT_CHARS),
    ...(app && { appId: app.app_job_id }),
  };
  sendSystemMessageToChat(jobId, 'workflow_complete', notice, agent);
  await handBack(executionId);
  return true;
}

/** The map shows how the runs of its nodes have ended. */
export function tellMap(executionId: string): void {
  const run = getExecution(executionId);
  const nodeId = run?.context?.nodeId;
  if (!nodeId) return;
  const { status } = run;
  const hasOutput = Boolean(finalOutput(run));
  broadcast('map_execution_updated', {
    executionId,
    nodeId,
    status,
    ...(status === 'completed' && { hasOutput }),
  });
}

/** Ends the job's run, if one is going on, for an outside agent framework that says it is done. */
export async function completeWorkflow(jobId: string): Promise<boolean> {
  const state = getWorkflowState(jobId);
  if (state?.status !== 'running' || !state.execution_id) return false;
  return completeRun({ jobId, executionId: state.execution_id, agent: null });
}

const lastWords = (jobId: string) => getStepsForJob(jobId).findLast(({ output }) => output)?.output;

/** A job without steps has none. */
export function currentStepOf(jobId: string): JobStep | undefined {
  const position = getWorkflowState(jobId)?.current_step ?? 0;
  return getStepsForJob(jobId)[position - 1];
}

/** Where a run stands, as notices tell it. */
export function placeOf(jobId: string) {
  const currentStep = getWorkflowState(jobId)?.current_step ?? 0;
  const stepCount = getStepsForJob(jobId).length;
  const hasStep = currentStep > 0 && currentStep <= stepCount;
  return { currentStep, totalSteps: stepCount || 1, hasStep };
}

/** What becomes of the result doesn't change the run. */
export async function handBack(executionId: string): Promise<void> {
  try {
    await onExecutionTerminal(executionId);
  } catch (error) {
    console.error('[Workflow] Worker closeout handoff failed:', (error as Error).message);
  }
}
