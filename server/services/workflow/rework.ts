import { getExecution, updateExecutionContext } from '../../models/jobExecutions.ts';
import type { ExecutionContext, JobStep } from '../../shared/records/jobs.ts';

/** A writer and a reviewer who can't agree would go on for ever. */
export const MAX_RETURNS = 10;

/** Notes that a run goes back to a step, and why; false when it has done so too often. */
export function noteReturn(executionId: string, stepId: string, reason: string): boolean {
  const rework = getExecution(executionId)?.context?.rework;
  const times = rework?.returns[stepId] ?? 0;
  if (times >= MAX_RETURNS) return false;
  const returns = { ...rework?.returns, [stepId]: times + 1 };
  updateExecutionContext(executionId, { rework: { returns, objection: { stepId, reason } } });
  return true;
}

/** A step that has been done again has answered what a review had against it. */
export function dropObjection(executionId: string, stepId: string): void {
  const rework = getExecution(executionId)?.context?.rework;
  if (rework?.objection?.stepId !== stepId) return;
  updateExecutionContext(executionId, { rework: { ...rework, objection: undefined } });
}

/** What a review has against the last work on a step, and that work; nothing when there is no such review. */
export function objectionTo({ id, history }: JobStep, context: ExecutionContext | null) {
  const objection = context?.rework?.objection;
  if (objection?.stepId !== id) return null;
  // Since then, it may have been tried in vain.
  const last = history.findLast(({ status }) => ['completed', 'skipped'].includes(status));
  return { reason: objection.reason, output: last?.status === 'completed' ? last.output : '' };
}
