import { t } from '../../i18n/index.ts';
import { titleForUsers } from '../../models/appWorkflows.ts';
import { getExecution, triggersOfJob, updateExecutionContext } from '../../models/jobExecutions.ts';
import { archiveStepHistory, getStepsForJob, updateStep } from '../../models/jobSteps.ts';
import type { Job, JobStep } from '../../shared/records/jobs.ts';
import { bare } from '../../shared/rules/agentId.ts';
import { followTrail } from '../../shared/triggerTrail.ts';
import { parseAgentMd } from '../../storage/personas/index.ts';
import type { AdapterMessage, AgentAdapter } from '../adapters/frameworks/index.ts';
import { beginAnew, type EndHandler } from '../turns/index.ts';
import { findWorker, resolveAgentDisplayName, type Worker } from './agents.ts';
import { type Assignment, assign, followTurn, isCurrent } from './assignments.ts';
import { failRun } from './endings.ts';
import { sendSystemMessageToChat } from './notices.ts';
import { buildJobMessageContent } from './prompt/jobPrompt.ts';
import { buildStepMessageContent } from './prompt/stepPrompt.ts';

/** A step of a run that is to be done, or the whole of a job without steps. */
export interface Work {
  job: Job;
  executionId: string;
  /** Counted from 1. */
  position: number;
  agent: string;
}

/**
 * Gives work to its agent and returns once the agent has accepted it; `dealWithEnd` hears of its end. A run whose work
 * can't be handed over fails; an error that keeps the message from being written goes to the caller, who ends the run.
 */
export async function sendWork(
  work: Work,
  dealWithEnd: (assignment: Assignment) => EndHandler,
): Promise<void> {
  const { job, executionId, position, agent } = work;
  const worker = findWorker(agent);
  const { adapter, adapterName, agentId } = worker;
  const assignment = assign({ jobId: job.id, executionId, agent, agentId });
  putAside(job.id, position);
  const fail = (error: string) => failRun(assignment, error).then(() => {});
  if (!adapter) return fail(t('workflow.error.adapterNotFound', { name: adapterName }));
  if (!(await isKnown(adapter, agentId))) {
    const msg = t('workflow.error.noSuchAgent', { name: agentId });
    return fail(t('workflow.error.sendFailed', { msg }));
  }

  const steps = getStepsForJob(job.id);
  const step = steps[position - 1];
  const message = await writeMessage(work, steps, worker);
  if (!isCurrent(assignment)) return;
  if (step) noteBeginning(executionId, step.id);
  let taskId: string | undefined;
  try {
    if (step) updateStep(step.id, { status: 'in-progress' });
    const trail = { triggers: triggersOfJob(job.id), isJob: true };
    const answer = await followTrail(trail, () => adapter.send(agentId, message));
    if (!answer.success) throw new Error(answer.error);
    taskId = answer.taskId;
    // Outside frameworks push their replies.
    if (taskId) followTurn(assignment, taskId, dealWithEnd(assignment));
  } catch (error) {
    return fail(t('workflow.error.sendFailed', { msg: (error as Error).message }));
  }

  const agentName = await resolveAgentDisplayName(agent);
  if (!isCurrent(assignment)) return;
  announce(work, steps, agentName);
  // What the agent says stands below that.
  if (taskId) beginAnew(taskId, agentId);
}

/** What a step that runs again has written before stays in its history. */
function putAside(jobId: string, position: number): void {
  const step = getStepsForJob(jobId)[position - 1];
  if (step) archiveStepHistory(step.id);
}

/** What the user says to the agent from now on may be about the step. */
function noteBeginning(executionId: string, stepId: string): void {
  const begunAt = getExecution(executionId)?.context?.begunAt;
  if (begunAt?.[stepId]) return;
  updateExecutionContext(executionId, { begunAt: { ...begunAt, [stepId]: new Date().toISOString() } });
}

/** Otherwise a nameless assistant would do the work, with a shell and all files. */
async function isKnown(adapter: AgentAdapter, agentId: string): Promise<boolean> {
  if (adapter.type === 'crewai') return parseAgentMd(agentId) !== null;
  const agents = await adapter.listAgents();
  return agents.some(({ id }) => bare(id) === agentId);
}

async function writeMessage(work: Work, steps: JobStep[], worker: Worker): Promise<AdapterMessage> {
  const { job, executionId, position } = work;
  const step = steps[position - 1];
  const nodeId = getExecution(executionId)?.context?.nodeId ?? null;
  const run = { jobId: job.id, executionId, nodeId };
  if (!step) {
    const { title, description, plandeckId } = job;
    const fullPrompt = await buildJobMessageContent(job, executionId, worker.agentId);
    return { type: 'workflow_start', ...run, content: { title, description, plandeckId, fullPrompt } };
  }
  const { title, description, plandeckId } = step;
  const fullPrompt = await buildStepMessageContent({ ...work, steps }, worker);
  return {
    type: 'workflow_step',
    ...run,
    stepIndex: position,
    totalSteps: steps.length,
    stepType: step.step_type,
    stepId: step.id,
    content: { title, description, plandeckId, fullPrompt },
  };
}

function announce({ job, position, agent }: Work, steps: JobStep[], agentName: string): void {
  const title = t('workflow.sent.title');
  const total = steps.length;
  const notice =
    total === 0
      ? {
          title,
          message: t('workflow.sent.jobMessage', { title: titleForUsers(job.id), agent: agentName }),
          agentName,
        }
      : {
          title,
          message: t('workflow.sent.stepMessage', {
            title: titleForUsers(job.id),
            step: position,
            total,
            agent: agentName,
          }),
          agentName,
          currentStep: position,
          totalSteps: total,
        };
  sendSystemMessageToChat(job.id, 'message_sent', notice, agent);
}
