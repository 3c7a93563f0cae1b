import type { StepRow } from '../shared/records/jobs.ts';
import type { ToolAction } from '../shared/rules/messages/toolActions.ts';
import { queryAll, queryRun } from './db.ts';
import { getWorkflowState } from './workflowState.ts';

/** Stands for the job where a turn works for a trigger. */
const NO_JOB = '';

/**
 * Notes that an agent begins to change something for the step at which its job stands. Answers by which number that is
 * known; null when the job doesn't run.
 */
export function beginAction(jobId: string, tool: string, params: string): number | null {
  const state = getWorkflowState(jobId);
  if (state?.status !== 'running') return null;
  const { changes, lastInsertRowid } = queryRun(
    `INSERT INTO step_actions (job_id, step_id, tool, params)
      SELECT job_id, id, ?, ? FROM job_steps WHERE job_id = ? ORDER BY step_order, rowid LIMIT 1 OFFSET ?`,
    [tool, params, jobId, Math.max(state.current_step - 1, 0)],
  );
  return changes === 1 ? Number(lastInsertRowid) : null;
}

/**
 * The same for a turn that works for a trigger, under the id of the turn: cut off by the end of the backend, the agent is
 * told again. Null for all other turns.
 */
export function beginWakeAction(taskId: string, tool: string, params: string): number | null {
  const { changes, lastInsertRowid } = queryRun(
    `INSERT INTO step_actions (job_id, step_id, tool, params)
      SELECT '${NO_JOB}', task_id, ?, ? FROM hook_fires WHERE task_id = ? AND status = 'sent' LIMIT 1`,
    [tool, params, taskId],
  );
  return changes === 1 ? Number(lastInsertRowid) : null;
}

export const listWakeActions = (taskId: string): ToolAction[] => listActions({ job_id: NO_JOB, id: taskId });

/** Only what waits to be told again still needs them. */
export function forgetWakeActions(): void {
  queryRun(`DELETE FROM step_actions WHERE job_id = '${NO_JOB}'
    AND step_id NOT IN (SELECT value FROM hook_events, json_each(cut_tasks_json))
    AND step_id NOT IN (SELECT task_id FROM hook_fires WHERE status = 'sent' AND task_id IS NOT NULL)`);
}

export function endAction(id: number, { result, ok }: Pick<ToolAction, 'ok'> & { result: string }): void {
  queryRun('UPDATE step_actions SET result = ?, ok = ? WHERE id = ?', [result, Number(ok), id]);
}

/** The call was refused before it had begun. */
export function dropAction(id: number): void {
  queryRun('DELETE FROM step_actions WHERE id = ?', [id]);
}

/** What was done for a step in the run that goes on, or that its retry goes on with; the oldest first. */
export function listActions(step: Pick<StepRow, 'id' | 'job_id'>): ToolAction[] {
  type Row = Omit<ToolAction, 'ok'> & { ok: number };
  return queryAll<Row>(
    'SELECT tool, params, result, ok FROM step_actions WHERE job_id = ? AND step_id = ? ORDER BY id',
    [step.job_id, step.id],
  ).map(row => ({ ...row, ok: Boolean(row.ok) }));
}

/** A new run of the job begins afresh. */
export function forgetActions(jobId: string): void {
  queryRun('DELETE FROM step_actions WHERE job_id = ?', [jobId]);
}
