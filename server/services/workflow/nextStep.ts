import type { JobStep, Transitions } from '../../shared/records/jobs.ts';
import type { WorkflowReply } from '../../shared/rules/workflowReply.ts';

const PASSED = ['通过', 'pass'];
const FAILED = ['不通过', '驳回', '拒绝', 'fail', 'reject'];

type Step = Pick<JobStep, 'id' | 'node_id' | 'transitions'>;

export interface NextStep {
  /** Counted from 1. */
  position: number;
  reason: 'agentNext' | 'transition' | 'advance';
}

/**
 * What follows the step at `position`: what the agent chose, where the verdict of a review leads, or the next one in
 * order. Null when the run is complete.
 */
export function resolveNextStep(steps: Step[], position: number, reply: WorkflowReply): NextStep | null {
  const current = steps[position - 1];
  if (!current) return null;
  const chosen = findStep(steps, reply.next);
  if (chosen) return { position: chosen, reason: 'agentNext' };
  const target = findStep(steps, targetOf(current, reply.review?.toLowerCase() ?? ''));
  if (target) return { position: target, reason: 'transition' };
  return position < steps.length ? { position: position + 1, reason: 'advance' } : null;
}

function targetOf({ transitions }: Step, verdict: string): string | undefined {
  if (!transitions) return undefined;
  try {
    const { pass, fail } = (JSON.parse(transitions) ?? {}) as Transitions;
    if (PASSED.includes(verdict)) return pass;
    return FAILED.includes(verdict) ? fail : undefined;
  } catch (error) {
    console.warn('[Workflow] Failed to parse transitions:', (error as Error).message);
    return undefined;
  }
}

/** The position of the first step that a reference can mean: by its id, its node or its position. */
function findStep(steps: Step[], reference: unknown): number {
  const name = String(reference ?? '');
  if (!name) return 0;
  return steps.findIndex(({ id, node_id }, i) => [id, node_id, String(i + 1)].includes(name)) + 1;
}
