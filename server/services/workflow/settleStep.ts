import { broadcast } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import { updateStep } from '../../models/jobSteps.ts';
import { getWorkflowState, setCurrentStep } from '../../models/workflowState.ts';
import type { Job } from '../../shared/records/jobs.ts';
import { watchRetriedExecution } from '../map/index.ts';
import { resolveStepAgent } from './agents.ts';
import { completeRun, failRun } from './endings.ts';
import { pursue } from './engine.ts';
import { sendSystemMessageToChat } from './notices.ts';
import { type Failure, findStep, recover, refuse, succeed } from './recovery.ts';

/** How the texts of a decision are called. */
type Decision = 'skip' | 'completeStep';

type Answer =
  { success: true; action: 'advanced'; nextStep: number } | { success: true; action: 'complete' } | Failure;

export const skipStep = (jobId: string, stepId: string, note: string | null = null): Promise<Answer> =>
  settleStep(jobId, stepId, 'skip', note);

export const completeStep = (jobId: string, stepId: string, note: string | null = null): Promise<Answer> =>
  settleStep(jobId, stepId, 'completeStep', note);

/** The user decides how a step has ended; the run goes on behind it, in a new one when there is none that goes on. */
async function settleStep(
  jobId: string,
  stepId: string,
  decision: Decision,
  note: string | null,
): Promise<Answer> {
  const found = findStep(jobId, stepId);
  if (!found.success) return found;
  const { job, steps, step, position } = found;
  const next = steps[position];
  const answer: Answer = next
    ? { success: true, action: 'advanced', nextStep: position + 1 }
    : { success: true, action: 'complete' };

  const settle = () => {
    const executionId = reopen(jobId);
    const status = decision === 'skip' ? 'skipped' : 'completed';
    updateStep(step.id, { status, output: note || t(`workflow.${decision}.output`) });
    if (executionId && next) setCurrentStep(jobId, position + 1);
    return executionId;
  };
  return recover(job, settle, async executionId => {
    // Steps can also be settled when the job is done.
    if (!executionId) return answer;
    const agent = next ? resolveStepAgent(next, job) : job.agent;
    const run = { jobId, executionId, agent };
    if (!next) {
      await completeRun(run);
    } else if (!agent) {
      const error = t('workflow.retry.noAgent');
      await failRun(run, error);
      return refuse(error);
    } else {
      announce(job, decision, position, steps.length, agent);
      await pursue({ job, executionId, position: position + 1, agent });
    }
    watchRetriedExecution(executionId);
    return answer;
  });
}

/** The run that goes on, a new one unless the last still runs; null for a job that is done. */
function reopen(jobId: string): string | null {
  const state = getWorkflowState(jobId);
  if (state?.status === 'completed') return null;
  if (state?.status === 'running') return state.execution_id;
  return succeed(jobId, state?.execution_id, state?.current_step ?? 1);
}

function announce(
  { id: jobId, title }: Job,
  decision: Decision,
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
