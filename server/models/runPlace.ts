import { queryAll, runTransaction } from './db.ts';
import { getExecution } from './jobExecutions.ts';
import { getWorkflowState, setCurrentStep } from './workflowState.ts';

/**
 * Changes the steps of a job. A run that was stopped or has failed stays at its step, wherever that goes. Without it, it
 * stands at the one that follows, or behind the last, where a new one may still come.
 */
export function keepPlace(jobId: string, change: () => void): void {
  runTransaction(() => {
    const before = idsOf(jobId);
    change();
    const state = getWorkflowState(jobId);
    if (!state || state.status === 'completed') return;
    const { step_id: stepId, execution_id: runId } = state;
    const after = idsOf(jobId);
    const at = after.indexOf(stepId ?? '');
    const hasPassed = stepId ? isBefore(stepId, before, runId) : (id: string) => before.includes(id);
    setCurrentStep(jobId, (at < 0 ? after.findLastIndex(hasPassed) + 1 : at) + 1);
  });
}

/**
 * Tells which steps came before one that is deleted. Whoever replaces a list numbers what stays before deleting the rest, so
 * the run's own record counts first.
 */
function isBefore(stepId: string, steps: string[], runId: string | null): (id: string) => boolean {
  const run = runId ? getExecution(runId) : null;
  const recorded = run?.stepsData.map(step => step.stepId) ?? [];
  return id => {
    const order = recorded.includes(stepId) && recorded.includes(id) ? recorded : steps;
    return order.includes(id) && order.indexOf(id) < order.indexOf(stepId);
  };
}

const idsOf = (jobId: string): string[] =>
  queryAll<{ id: string }>('SELECT id FROM job_steps WHERE job_id = ? ORDER BY step_order, rowid', [
    jobId,
  ]).map(({ id }) => id);
