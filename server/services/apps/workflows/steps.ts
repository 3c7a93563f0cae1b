import { syncCopyFromSource } from '../../../models/appWorkflows.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { Job, JobStep } from '../../../shared/records/jobs.ts';
import { bare } from '../../../shared/rules/agentId.ts';
import { resolveAgentId } from '../../agents/index.ts';
import { refusal } from '../refusals.ts';
import { isRunning, resolveWorkflowJob } from './list.ts';

/** A step as editors and agents write it. */
export interface WrittenStep {
  stepOrder: number;
  stepType: string;
  title: string;
  description: string;
  agent: string | null;
  plandeckId: string | null;
  transitions: string | null;
  nodeId: string | null;
}

/** The steps as they are stored; a workflow has at least one. */
export function stepsForWrite(steps: unknown): WrittenStep[] {
  if (!Array.isArray(steps) || steps.length === 0) throw refusal('workflowSourceNoSteps');
  return steps.map((given, position) => {
    const step = isRecord(given) ? given : {};
    return {
      stepOrder: typeof step.stepOrder === 'number' ? step.stepOrder : position,
      stepType: textOf(step.stepType) ?? 'task',
      title: textOf(step.title) ?? `Step ${position + 1}`,
      description: textOf(step.description) ?? '',
      agent: resolveAgentId(bare(textOf(step.agent)) || bare(textOf(step.agentId))) || null,
      plandeckId: textOf(step.plandeckId),
      transitions: writtenTransitions(step.transitions),
      nodeId: textOf(step.nodeId),
    };
  });
}

/** Null for what says nothing. */
export const textOf = (value: unknown): string | null =>
  typeof value === 'string' || typeof value === 'number' ? String(value) || null : null;

/** Agents send them as an object. */
function writtenTransitions(value: unknown): string | null {
  return isRecord(value) ? JSON.stringify(value) : textOf(value);
}

/**
 * The steps of a job as another one can take them over. Where a review leads may be said by the id of a step, which the
 * copy of that step doesn't have: it is named by its position.
 */
export function portableSteps(steps: JobStep[]): WrittenStep[] {
  const positions = new Map(steps.map(({ id }, index) => [id, String(index + 1)]));
  return steps.map(step => ({
    stepOrder: step.stepOrder,
    stepType: step.stepType,
    title: step.title,
    description: step.description ?? '',
    agent: step.agent || null,
    plandeckId: step.plandeckId || null,
    transitions: step.transitions && nameByPosition(step.transitions, positions),
    nodeId: step.nodeId || null,
  }));
}

function nameByPosition(transitions: string, positions: Map<string, string>): string {
  return [...positions].reduce(
    (text, [id, position]) => text.replaceAll(JSON.stringify(id), () => JSON.stringify(position)),
    transitions,
  );
}

/** The columns under which steps are stored. */
export const asRows = (steps: WrittenStep[]) =>
  steps.map(step => ({
    step_order: step.stepOrder,
    step_type: step.stepType,
    title: step.title,
    description: step.description,
    agent: step.agent,
    plandeck_id: step.plandeckId,
    transitions: step.transitions,
    node_id: step.nodeId,
  }));

/** The job whose steps an agent wants to replace, and the new ones; refused while it runs. */
export function workflowForUpdate(
  app: Job,
  alias: unknown,
  steps: unknown,
): { job: Job; steps: WrittenStep[] } {
  const job = resolveWorkflowJob(app, alias ? String(alias) : null);
  if (!job) throw refusal('workflowNotFound');
  if (isRunning(job)) throw refusal('runInProgress', { status: 409 });
  return { job, steps: stepsForWrite(steps) };
}

export const replaceSteps = (jobId: string, steps: WrittenStep[]): void =>
  syncCopyFromSource(jobId, asRows(steps));
