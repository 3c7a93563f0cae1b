/*
 * Judges what an agent says about its step, then stores and announces what follows for the run.
 * takeReply drops a reply whose assignment is no longer current, shows any other in the chat,
 * checks its marker with faultOf and asks resolveNextStep for the way. The run then fails,
 * completes, stays on its step or moves through advance, which does its writes in one transaction.
 * The next work is only returned, so the caller has to send it. Positions count from 1, while the
 * array of steps counts from 0.
 */
import { broadcast } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import { titleForUsers } from '../../models/appWorkflows.ts';
import { runTransaction } from '../../models/db.ts';
import { getJob } from '../../models/job.ts';
import { getStepsForJob } from '../../models/jobSteps.ts';
import { getWorkflowState, setCurrentStep } from '../../models/workflowState.ts';
import type { Job, JobStep } from '../../shared/records/jobs.ts';
import { readStepEnd } from '../../shared/rules/messages/verdicts.ts';
import {
  parseWorkflowReply,
  partsOfReply,
  type WorkflowReply,
} from '../../shared/rules/messages/workflowReply.ts';
import { resolveAgentDisplayName, resolveStepAgent } from './agents.ts';
import { type Assignment, isCurrent } from './assignments.ts';
import { completeRun, failRun } from './endings.ts';
import { type NextStep, resolveNextStep } from './nextStep.ts';
import { sendSystemMessageToChat } from './notices.ts';
import { dropObjection, MAX_RETURNS, noteReturn } from './rework.ts';
import type { Work } from './send.ts';
import { keepWords } from './stepWords.ts';

/**
 * A reply of 201 characters is shown as its first 200 and three dots; parsing and storing use the
 * full text.
 */
const EXCERPT_CHARS = 200;

/**
 * With `error` and `complete`, the run has already been ended when the caller gets the outcome.
 * With `advanced`, the move is stored but nobody works on the new step yet.
 */
export type ReplyOutcome =
  /**
   * `none`: the reply doesn't say how the step ended; `unclear`: nor does it say what a review has decided; `stale`: the
   * run is no longer there, or elsewhere.
   */
  { action: 'none' | 'unclear' | 'stale' | 'error' | 'complete' } | { action: 'advanced'; next: Work };

/** Takes what an agent has said about its step, and moves the run on or ends it. */
export async function takeReply(assignment: Assignment, text: string): Promise<ReplyOutcome> {
  const { jobId, executionId, agent } = assignment;
  // This await comes before the state is read. From there to the writes in advance nothing pauses,
  // so no other reply can move the run in between; an await added on that path would need a new
  // check of isCurrent.
  const agentName = await resolveAgentDisplayName(agent);
  const job = getJob(jobId);
  const position = getWorkflowState(jobId)?.current_step ?? 0;
  if (!isCurrent(assignment) || !job) return { action: 'stale' };

  const steps = getStepsForJob(jobId);
  announceReply({ job, steps, position, agent, agentName, text });
  const reply = parseWorkflowReply(text);
  // The marker of another run is one that the agent has found somewhere.
  const isAboutRun = reply.isWorkflow && (!reply.executionId || reply.executionId === executionId);
  // The run stays on its step and the words are kept for it, unless they are blank. A job without
  // steps has nothing to keep them on, and position 0 reads index -1, which finds no step either.
  const goOn = (action: 'none' | 'unclear'): ReplyOutcome => {
    const step = steps[position - 1];
    if (step && text.trim()) keepWords(step.id, 'in-progress', text);
    return { action };
  };
  // A marker that names no run counts as one about this run; one that names another run is treated
  // like plain talk and doesn't fail anything.
  if (!isAboutRun) return goOn('none');

  const fail = async (error: string): Promise<ReplyOutcome> => {
    await failRun(assignment, error, text);
    return { action: 'error' };
  };
  const fault = faultOf(reply, jobId, position);
  if (fault) return fail(fault);
  const way = resolveNextStep(steps, position, reply);
  if (way.type === 'unclear') return goOn('unclear');
  if (way.type === 'lost') {
    return fail(t('workflow.error.lostWay', { verdict: t(`workflow.verdict.${way.verdict}`) }));
  }
  if (way.type === 'end') {
    await completeRun(assignment, text);
    return { action: 'complete' };
  }
  try {
    const hasMoved = advance(assignment, steps, position, way, text);
    // The promise is returned without being awaited, so an error inside failRun goes to the caller
    // and not into the catch below, which would fail the run a second time.
    if (!hasMoved)
      return fail(t('workflow.error.tooManyReturns', { step: way.position, count: MAX_RETURNS }));
  } catch (error) {
    return fail(t('workflow.error.advanceFailed', { msg: (error as Error).message }));
  }
  announceStep(job, steps, way, agent);
  // A step for which no agent can be resolved goes to the agent that has just replied.
  const nextAgent = resolveStepAgent(steps[way.position - 1]!, job) ?? agent;
  return { action: 'advanced', next: { job, executionId, position: way.position, agent: nextAgent } };
}

/** Why a reply can't move the run on; null when it can. */
function faultOf(reply: WorkflowReply, jobId: string, position: number): string | null {
  // Checked before the status, so an error reported under another job's id is told as a mismatch.
  if (reply.jobId && reply.jobId !== jobId) {
    return t('workflow.error.jobIdMismatch', { reply: reply.jobId, expected: jobId });
  }
  const end = readStepEnd(reply.status);
  if (end === 'error') return reply.message || t('workflow.error.agentReported');
  if (!end) return t('workflow.error.invalidStatus', { status: reply.status?.toLowerCase() ?? '' });
  // Only a stepId made of digits is compared: at position 2, "3" is a fault, while "2", a word or
  // no stepId at all passes.
  const isOtherStep = /^\d+$/.test(reply.stepId ?? '') && Number(reply.stepId) !== position;
  return isOtherStep ? t('workflow.error.stepIdMismatch', { reply: reply.stepId, current: position }) : null;
}

/** Moves the run to another step; false when it has gone back there too often. */
function advance(
  { jobId, executionId }: Assignment,
  steps: JobStep[],
  position: number,
  next: NextStep,
  reply: string,
): boolean {
  const { id: stepId } = steps[position - 1]!;
  const { id: nextId } = steps[next.position - 1]!;
  // Staying on the same step counts as going back, so a step that keeps sending the run to itself
  // also reaches MAX_RETURNS.
  const isBack = next.position <= position;
  const hasMoved = runTransaction(() => {
    // Has to come before noteReturn: when a step returns to itself, the new objection has the same
    // stepId and would be dropped at once.
    dropObjection(executionId, stepId);
    // The count belongs to the step returned to. Ten returns to it pass; the eleventh ends here,
    // before the step is marked as completed or the position changes.
    if (isBack && !noteReturn(executionId, nextId, objectionIn(reply))) return false;
    keepWords(stepId, 'completed', reply);
    setCurrentStep(jobId, next.position);
    return true;
  });
  if (!hasMoved) return false;
  // Sent only after the transaction, so a move that was refused or has thrown is not broadcast.
  broadcast('workflow_step_advanced', { jobId, currentStep: next.position, totalSteps: steps.length });
  // Told again for those who have only now turned to the next step.
  broadcast('step_updated', { jobId, stepId, status: 'completed' });
  return true;
}

/** The message sums up what the rest explains. */
function objectionIn(reply: string): string {
  const { text, message } = partsOfReply(reply);
  // The trim removes the blank lines that remain when either part is empty.
  return `${message}\n\n${text}`.trim();
}

function announceStep({ id }: Job, steps: JobStep[], { position, reason }: NextStep, agent: string) {
  const totalSteps = steps.length;
  const message = t('workflow.step.message', { title: titleForUsers(id), step: position, total: totalSteps });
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
  const title = titleForUsers(job.id);
  const params = { agent: agentName, title, step: position, total: steps.length, text: excerpt };
  const message = t(steps.length > 0 ? 'workflow.reply.stepMessage' : 'workflow.reply.jobMessage', params);
  const notice = { title: t('workflow.reply.title'), message, agentName };
  sendSystemMessageToChat(job.id, 'agent_reply', notice, agent);
}
