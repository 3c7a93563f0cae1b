import { runTransaction } from '../../models/db.ts';
import { createJob, getJob } from '../../models/job.ts';
import { createStep, getStepsForJob } from '../../models/jobSteps.ts';
import type { ProgressData } from '../../shared/records/chat.ts';
import type { Transitions } from '../../shared/records/jobs.ts';
import { Refusal } from '../../shared/refusal.ts';
import { resolveAgentId } from '../agents/index.ts';
import { postProgress } from '../turns/index.ts';
import { type StartAnswer, startWorkflow } from './start.ts';

const MAX_TITLE_CHARS = 50;

/** A step as an agent describes it. */
export interface StepPlan {
  title?: string | null;
  description?: string | null;
  /** An id, with or without an adapter, or a name. */
  agentId?: string | null;
  stepType?: string | null;
  plandeckId?: string | null;
  /** What follows a review; a step is named by its position or its node. */
  transitions?: Transitions | null;
}

interface JobPlan {
  /** What is wanted; it names and describes the job. */
  userInput: string;
  steps: StepPlan[];
  autoStart: boolean;
  /** The crew that the agent works in. */
  crewId: string | null;
}

/** Creates a job out of the steps that an agent has planned, and starts it if that is wanted. */
export async function createJobByAgent({ userInput, steps, autoStart, crewId }: JobPlan) {
  if (steps.length === 0) throw new Refusal(400, 'No steps provided and no sourceJobId to reuse');
  if (steps.some(({ title }) => !title)) throw new Refusal(400, 'title required');
  const jobId = runTransaction(() => {
    const title = userInput.slice(0, MAX_TITLE_CHARS);
    const agent = resolveAgentId(steps[0]!.agentId ?? '') || null;
    const { id } = createJob({ title, description: userInput, agent, crewId });
    steps.forEach((step, index) => {
      createStep({
        jobId: id,
        stepType: step.stepType,
        title: step.title!,
        description: step.description,
        agent: resolveAgentId(step.agentId ?? ''),
        plandeckId: step.plandeckId,
        stepOrder: index,
        nodeId: nodeName(index),
        transitions: step.stepType === 'review' ? reviewTransitions(index, steps) : null,
      });
    });
    return id;
  });
  if (autoStart) expectStart(await startWorkflow(jobId), 'error');
  const job = { jobId, stepsCount: steps.length, sourceJobId: null };
  reportToCrew(crewId, { ...job, mode: 'new' });
  return { success: true, ...job, workflowStarted: autoStart };
}

/** Starts a job that there is already, with new input. */
export async function startJobByAgent(jobId: string, userInput: string, crewId: string | null) {
  const source = getJob(jobId);
  if (!source) throw new Refusal(404, 'Source job not found');
  const stepsCount = getStepsForJob(jobId).length;
  if (stepsCount === 0) throw new Refusal(400, 'Source job has no steps');
  expectStart(await startWorkflow(jobId, userInput, null, { crewId: crewId ?? undefined }));
  const job = { jobId, stepsCount, sourceJobId: jobId };
  reportToCrew(crewId || source.crewId, { ...job, mode: 'reuse' });
  return { success: true, ...job, workflowStarted: true };
}

function expectStart(answer: StartAnswer, form?: 'error'): void {
  if (!answer.success) throw new Refusal(400, answer.error || 'Failed to start workflow', { form });
}

/** Where nothing else is planned, a review that fails sends the work back to the step before it. */
function reviewTransitions(index: number, steps: StepPlan[]): string | null {
  const planned = steps[index]!.transitions;
  const nodeOf = (reference: unknown, otherwise: number) => {
    const position = /^(?:step-)?(\d+)$/.exec(String(reference ?? '').trim())?.[1];
    const isThere = (at: number) => at in steps;
    return [Number(position) - 1, otherwise].filter(isThere).map(nodeName)[0];
  };
  const transitions: Transitions = {
    pass: nodeOf(planned?.pass, index + 1),
    fail: nodeOf(planned?.fail, index - 1),
  };
  return steps.length > 1 ? JSON.stringify(transitions) : null;
}

const nodeName = (index: number): string => `step-${index + 1}`;

/** The crew's chat shows the job, and later what becomes of it. */
function reportToCrew(crewId: string | null, job: Omit<ProgressData['crew_job_created'], 'crewId'>): void {
  if (crewId) postProgress(null, crewId, 'crew_job_created', { ...job, crewId }, job.jobId);
}
