import type { JobStep, Transitions } from '../../shared/records/jobs.ts';
import { readVerdict, type Verdict } from '../../shared/rules/messages/verdicts.ts';
import { parseWorkflowReply, type WorkflowReply } from '../../shared/rules/messages/workflowReply.ts';

type Step = Pick<JobStep, 'id' | 'node_id' | 'step_type' | 'transitions' | 'status' | 'output'>;

export interface NextStep {
  /** Counted from 1. */
  position: number;
  reason: 'agentNext' | 'transition' | 'advance';
}

export type Way =
  | ({ type: 'step' } & NextStep)
  /** The run is complete. */
  | { type: 'end' }
  /** A review that could send the work back doesn't say whether it does. */
  | { type: 'unclear' }
  /** The step to which the verdict leads has been deleted. */
  | { type: 'lost'; verdict: Verdict };

/** What follows the step at `position`: what the agent chose, where the verdict of a review leads, or the next one. */
export function resolveNextStep(steps: Step[], position: number, reply: WorkflowReply): Way {
  const current = steps[position - 1];
  if (!current) return { type: 'end' };
  const chosen = findStep(steps, reply.next);
  if (chosen) return goTo(steps, position, chosen, 'agentNext');

  const isReview = current.step_type === 'review';
  const ways = readTransitions(current);
  const verdict = readVerdict(reply.review);
  if (!verdict && isReview && ways.fail) return { type: 'unclear' };
  const target = verdict && findStep(steps, ways[verdict]);
  if (target) return goTo(steps, position, target, 'transition');
  if (verdict && isReview && ways[verdict]) return { type: 'lost', verdict };
  return goTo(steps, position, position + 1, 'advance');
}

/** The next step from `position` on that the user hasn't settled; 0 when there is none. */
export function findUnsettled(steps: Step[], position: number): number {
  return steps.findIndex((step, index) => index + 1 >= position && !isSettled(step)) + 1;
}

/** Whether the user has skipped a step or called it done. What agents have done they do again after a rejection. */
export function isSettled({ status, output }: Pick<Step, 'status' | 'output'>): boolean {
  return status === 'skipped' || (status === 'completed' && !parseWorkflowReply(output ?? '').isWorkflow);
}

/** On the way forward, the run passes over what the user has settled. */
function goTo(steps: Step[], from: number, target: number, reason: NextStep['reason']): Way {
  const position = target > from ? findUnsettled(steps, target) : target;
  return position ? { type: 'step', position, reason } : { type: 'end' };
}

function readTransitions({ transitions }: Step): Transitions {
  try {
    return (transitions && JSON.parse(transitions)) || {};
  } catch (error) {
    console.warn('[Workflow] Failed to parse transitions:', (error as Error).message);
    return {};
  }
}

/** The position of the first step that a reference can mean: by its id, its node or its position. */
function findStep(steps: Step[], reference: unknown): number {
  const name = String(reference ?? '').replace(/^[^\p{L}\p{N}]+|(?<![^\p{L}\p{N}])[^\p{L}\p{N}]+$/gu, '');
  if (!name) return 0;
  return steps.findIndex(({ id, node_id }, i) => [id, node_id, String(i + 1)].includes(name)) + 1;
}
