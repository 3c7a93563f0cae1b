import { broadcast } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import { archiveStepHistory, getStepsForJob, updateStep } from '../../models/jobSteps.ts';
import { getWorkflowState, setCurrentStep } from '../../models/workflowState.ts';
import { type Failure, failed } from '../../shared/failed.ts';
import type { Job, WorkflowState } from '../../shared/records/jobs.ts';
import { watchRetriedExecution } from '../map/index.ts';
import { resolveStepAgent } from './agents.ts';
import { completeRun, failRun } from './endings.ts';
import { pursue } from './engine.ts';
import { findUnsettled, isSettled } from './nextStep.ts';
import { sendSystemMessageToChat } from './notices.ts';
import { findStep, recover, succeed } from './recovery.ts';
import { getWorkflowStatus } from './status.ts';

/** How the texts of a decision are called. */
type Decision = 'skip' | 'completeStep';

type Answer =
  { success: true; action: 'advanced'; nextStep: number } | { success: true; action: 'complete' } | Failure;

export const skipStep = (jobId: string, stepId: string, note: string | null = null): Promise<Answer> =>
  settleStep(jobId, stepId, 'skip', note);

export const completeStep = (jobId: string, stepId: string, note: string | null = null): Promise<Answer> =>
  settleStep(jobId, stepId, 'completeStep', note);

/**
 * The user decides how a step has ended. When the run stands there, it goes on behind it, in a new run when there is
 * none that goes on; any other step is only marked, and the run passes over it when it gets there.
 */
async function settleStep(
  jobId: string,
  stepId: string,
  decision: Decision,
  note: string | null,
): Promise<Answer> {
  const found = findStep(jobId, stepId);
  if (!found.success) return found;
  const { job, steps, step, position } = found;
  let next = 0;

  const settle = () => {
    const state = getWorkflowState(jobId);
    const isCurrent =
      state?.status !== 'completed' && position === (getWorkflowStatus(jobId).currentStep || 1);
    const executionId = isCurrent ? reopen(jobId, state) : null;
    const status = decision === 'skip' ? 'skipped' : 'completed';
    // What its agent has written stays where the user only agrees.
    if (!isCurrent || note || step.status !== status) {
      if (!isSettled(step)) archiveStepHistory(stepId);
      updateStep(stepId, { status, output: note || t(`workflow.${decision}.output`) });
    }
    next = findUnsettled(getStepsForJob(jobId), position + 1);
    if (executionId && next) setCurrentStep(jobId, next);
    return executionId;
  };
  return recover(job, settle, async executionId => {
    if (!executionId) return whereItStands(jobId);
    const nextStep = steps[next - 1];
    const agent = nextStep ? resolveStepAgent(nextStep, job) : job.agent;
    const run = { jobId, executionId, agent };
    if (!nextStep) {
      await completeRun(run);
    } else if (!agent) {
      const error = t('workflow.retry.noAgent');
      await failRun(run, error);
      return failed(error);
    } else {
      announce(job, decision, position, next, steps.length, agent);
      await pursue({ job, executionId, position: next, agent });
    }
    watchRetriedExecution(executionId);
    return next
      ? { success: true, action: 'advanced', nextStep: next }
      : { success: true, action: 'complete' };
  });
}

/** The answer when the run hasn't moved. */
function whereItStands(jobId: string): Answer {
  const { status, currentStep } = getWorkflowStatus(jobId);
  if (status === 'completed') return { success: true, action: 'complete' };
  return { success: true, action: 'advanced', nextStep: currentStep || 1 };
}

/** The run that goes on: a new one unless the last still runs. */
function reopen(jobId: string, state: WorkflowState | null): string {
  if (state?.status === 'running' && state.execution_id) return state.execution_id;
  return succeed(jobId, state?.execution_id, state?.current_step ?? 1);
}

function announce(
  { id: jobId, title }: Job,
  decision: Decision,
  step: number,
  next: number,
  total: number,
  agent: string,
): void {
  const place = { currentStep: next, totalSteps: total };
  broadcast('workflow_step_advanced', { jobId, ...place });
  const message = t(`workflow.${decision}.message`, { title, step, next, total });
  const notice = { title: t(`workflow.${decision}.title`), message, ...place };
  sendSystemMessageToChat(jobId, 'workflow_step', notice, agent);
}
