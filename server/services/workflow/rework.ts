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
  const since = rework?.since ?? new Date().toISOString();
  updateExecutionContext(executionId, { rework: { since, returns, objection: { stepId, reason } } });
  return true;
}

/** A step that has been done again has answered what a review had against it. */
export function dropObjection(executionId: string, stepId: string): void {
  const rework = getExecution(executionId)?.context?.rework;
  if (rework?.objection?.stepId !== stepId) return;
  updateExecutionContext(executionId, { rework: { ...rework, objection: undefined } });
}

/** What a step has written before in this run, for whoever does it again. */
export function lastOutputOf({ history }: JobStep, context: ExecutionContext | null): string | undefined {
  const since = context?.rework?.since;
  const isOfRun = (archivedAt: string) => Boolean(since) && archivedAt >= since!;
  return history.findLast(run => run.status === 'completed' && isOfRun(run.archivedAt))?.output;
}
