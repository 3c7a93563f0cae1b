import { broadcast } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import { runTransaction } from '../../models/db.ts';
import { getJob } from '../../models/job.ts';
import { archiveStepHistory, getStepsForJob, updateStep } from '../../models/jobSteps.ts';
import { getWorkflowState, setCurrentStep } from '../../models/workflowState.ts';
import type { Job, JobStep } from '../../shared/records/jobs.ts';
import { parseWorkflowReply, type WorkflowReply } from '../../shared/rules/workflowReply.ts';
import { resolveAgentDisplayName, resolveStepAgent } from './agents.ts';
import { type Assignment, isCurrent } from './assignments.ts';
import { completeRun, failRun } from './endings.ts';
import { type NextStep, resolveNextStep } from './nextStep.ts';
import { sendSystemMessageToChat } from './notices.ts';
import type { Work } from './send.ts';

const COMPLETE_STATUSES = ['complete', 'success', 'done'];
const ERROR_STATUSES = ['error', 'failed', 'failure'];
const EXCERPT_CHARS = 200;

export type ReplyOutcome =
  /** `none`: the reply doesn't say how the step ended; `stale`: the run is no longer there, or elsewhere. */
  { action: 'none' | 'stale' | 'error' | 'complete' } | { action: 'advanced'; next: Work };

/** Takes what an agent has said about its step, and moves the run on or ends it. */
export async function takeReply(assignment: Assignment, text: string): Promise<ReplyOutcome> {
  const { jobId, executionId, agent } = assignment;
  const agentName = await resolveAgentDisplayName(agent);
  const job = getJob(jobId);
  const position = getWorkflowState(jobId)?.current_step ?? 0;
  if (!isCurrent(assignment) || !job) return { action: 'stale' };

  const steps = getStepsForJob(jobId);
  announceReply({ job, steps, position, agent, agentName, text });
  const reply = parseWorkflowReply(text);
  // The marker of another run is one that the agent has found somewhere.
  const isAboutRun = reply.isWorkflow && (!reply.executionId || reply.executionId === executionId);
  if (!isAboutRun) return { action: 'none' };

  const fault = faultOf(reply, jobId, position);
  if (fault) {
    await failRun(assignment, fault, text);
    return { action: 'error' };
  }
  const next = resolveNextStep(steps, position, reply);
  if (!next) {
    await completeRun(assignment, text);
    return { action: 'complete' };
  }
  try {
    advance(jobId, steps, position, next, text);
  } catch (error) {
    await failRun(assignment, t('workflow.error.advanceFailed', { msg: (error as Error).message }));
    return { action: 'error' };
  }
  announceStep(job, steps, next, agent);
  const isBack = next.position < position;
  return {
    action: 'advanced',
    next: {
      job,
      executionId,
      position: next.position,
      agent: resolveStepAgent(steps[next.position - 1]!, job) ?? agent,
      reviewFeedback: isBack ? reply.message || text : null,
    },
  };
}

/** Why a reply can't move the run on; null when it can. */
function faultOf(reply: WorkflowReply, jobId: string, position: number): string | null {
  if (reply.jobId && reply.jobId !== jobId) {
    return t('workflow.error.jobIdMismatch', { reply: reply.jobId, expected: jobId });
  }
  const status = reply.status?.toLowerCase() ?? '';
  if (ERROR_STATUSES.includes(status)) return reply.message || t('workflow.error.agentReported');
  if (!COMPLETE_STATUSES.includes(status)) return t('workflow.error.invalidStatus', { status });
  const isOtherStep = /^\d+$/.test(reply.stepId ?? '') && Number(reply.stepId) !== position;
  return isOtherStep ? t('workflow.error.stepIdMismatch', { reply: reply.stepId, current: position }) : null;
}

function advance(jobId: string, steps: JobStep[], position: number, next: NextStep, output: string): void {
  const { id: stepId } = steps[position - 1]!;
  runTransaction(() => {
    updateStep(stepId, { status: 'completed', output });
    if (next.position <= position) {
      const { id } = steps[next.position - 1]!;
      archiveStepHistory(id);
      updateStep(id, { status: 'pending', output: null });
    }
    setCurrentStep(jobId, next.position);
  });
  broadcast('workflow_step_advanced', { jobId, currentStep: next.position, totalSteps: steps.length });
  // Told again for those who have only now turned to the next step.
  broadcast('step_updated', { jobId, stepId, status: 'completed' });
}

function announceStep({ id, title }: Job, steps: JobStep[], { position, reason }: NextStep, agent: string) {
  const totalSteps = steps.length;
  const message = t('workflow.step.message', { title, step: position, total: totalSteps });
  const notice = { title: t(`workflow.stepLabel.${reason}`), message, currentStep: position, totalSteps };
  sendSystemMessageToChat(id, 'workflow_step', notice, agent);
}

interface Said {
  job: Job;
  steps: JobStep[];
  position: number;
  agent: string;
  agentName: string;
  text: string;
}

function announceReply({ job, steps, position, agent, agentName, text }: Said): void {
  const excerpt = text.length > EXCERPT_CHARS ? `${text.slice(0, EXCERPT_CHARS)}...` : text;
  const params = { agent: agentName, title: job.title, step: position, total: steps.length, text: excerpt };
  const message = t(steps.length > 0 ? 'workflow.reply.stepMessage' : 'workflow.reply.jobMessage', params);
  const notice = { title: t('workflow.reply.title'), message, agentName };
  sendSystemMessageToChat(job.id, 'agent_reply', notice, agent);
}
