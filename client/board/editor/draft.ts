import type { ChatAgent } from '../../../server/shared/records/chat.ts';
import type { Job, StepSummary, StepType } from '../../../server/shared/records/jobs.ts';
import type { PlandeckSummary } from '../../../server/shared/records/plandecks.ts';
import type { JobFields } from '../../shared/api/jobs.ts';
import { findAgent } from '../../shared/names/agents.ts';
import { findTarget, kindOf, readTransitions } from '../steps.ts';

/** A job as its form holds it. */
export interface JobDraft {
  title: string;
  description: string;
  isScheduled: boolean;
  scheduleType: string | null;
  scheduleDays: number[];
  scheduleTimes: string[];
  steps: StepDraft[];
}

export interface StepDraft {
  /** Names the step for the reviews of the job; the id, once there is one. */
  key: string;
  kind: StepType;
  title: string;
  description: string;
  agent: string;
  plandeckId: string;
  /** The keys of the steps that follow a review; empty while none is chosen. */
  pass: string;
  fail: string;
  /** As the backend knows it; missing for a new step. */
  stored?: StoredStep;
}

export type StoredStep = Pick<
  StepSummary,
  'id' | 'title' | 'description' | 'agent' | 'stepType' | 'plandeckId' | 'stepOrder'
> & { node_id?: string | null; transitions?: string | null };

export const newJobDraft = (): JobDraft => ({
  title: '',
  description: '',
  isScheduled: false,
  scheduleType: 'daily',
  scheduleDays: [1, 2, 3, 4, 5],
  scheduleTimes: ['09:00'],
  steps: [],
});

export const newStepDraft = (kind: StepType): StepDraft => ({
  key: crypto.randomUUID(),
  kind,
  title: '',
  description: '',
  agent: '',
  plandeckId: '',
  pass: '',
  fail: '',
});

export function draftOfJob(
  job: Job,
  steps: StoredStep[],
  agents: ChatAgent[],
  plandecks: PlandeckSummary[],
): JobDraft {
  const isScheduled = job.type === 'recurring';
  // A job without one begins with the same schedule as a new job.
  const { scheduleType, scheduleDays, scheduleTimes } = isScheduled ? job : newJobDraft();
  return {
    title: job.title,
    description: job.description ?? '',
    isScheduled,
    scheduleType,
    scheduleDays: scheduleDays.map(day => day % 7),
    scheduleTimes: [...scheduleTimes],
    steps: steps.map(step => {
      const { pass = '', fail = '' } = readTransitions(step.transitions);
      const kind = kindOf(step.stepType);
      const card = plandecks.find(({ id }) => kind === 'plandeck' && id === step.plandeckId);
      const agent = card?.agent || step.agent;
      return {
        key: step.id,
        kind,
        title: step.title,
        description: step.description ?? '',
        agent: findAgent(agents, agent)?.id ?? agent ?? '',
        plandeckId: step.plandeckId ?? '',
        pass: findTarget(steps, pass)?.id ?? pass,
        fail: findTarget(steps, fail)?.id ?? fail,
        stored: step,
      };
    }),
  };
}

/** What the backend is told of the job itself. */
export function jobFields(draft: JobDraft): JobFields {
  const { title, description, isScheduled, scheduleType, scheduleDays, scheduleTimes } = draft;
  if (!isScheduled) return { title, description, type: 'one-time' };
  const times = scheduleTimes.filter(Boolean);
  return { title, description, type: 'recurring', scheduleType, scheduleDays, scheduleTimes: times };
}

export function stepFields(step: StepDraft, stepOrder: number) {
  const { kind: stepType, title, description, agent, plandeckId, pass, fail, stored } = step;
  const targets = { ...readTransitions(stored?.transitions), ...(pass && { pass }), ...(fail && { fail }) };
  const transitions = pass || fail ? JSON.stringify(targets) : undefined;
  return { stepOrder, stepType, title, description, agent, plandeckId, transitions };
}

/**
 * Whether a review leads where it is stored to lead. Then that stays as it is written: others may have added steps since,
 * and a position means what stands there now.
 */
export function leadsAsStored({ pass, fail, stored }: StepDraft, steps: StepDraft[]): boolean {
  const ways = readTransitions(stored?.transitions);
  const targets = steps.map(({ key, stored }) => ({ id: key, node_id: stored?.node_id ?? null }));
  const keyOf = (way = '') => findTarget(targets, way)?.id ?? way;
  return keyOf(ways.pass) === pass && keyOf(ways.fail) === fail;
}
