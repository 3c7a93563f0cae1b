import type { WorkflowState } from '../shared/records/jobs.ts';
import { queryAll, queryGet, queryRun } from './db.ts';

/** Null for a job that was never started. */
export function getWorkflowState(jobId: string): WorkflowState | null {
  return queryGet<WorkflowState>('SELECT * FROM workflow_state WHERE job_id = ?', [jobId]);
}

export function getRunningStates(): WorkflowState[] {
  return queryAll<WorkflowState>(`SELECT * FROM workflow_state WHERE status = 'running'`);
}

/** Makes a run the current one of its job. */
export function beginWorkflowState(jobId: string, executionId: string, currentStep: number): void {
  queryRun(
    `INSERT OR REPLACE INTO workflow_state (job_id, status, started_at, execution_id)
      VALUES (?, 'running', CURRENT_TIMESTAMP, ?)`,
    [jobId, executionId],
  );
  setCurrentStep(jobId, currentStep);
}

/** The id of the step is empty behind the last one, and null where an earlier version has begun the run. */
export function setCurrentStep(jobId: string, currentStep: number): void {
  queryRun(
    `UPDATE workflow_state SET current_step = ?, step_id = coalesce(
      (SELECT id FROM job_steps WHERE job_id = workflow_state.job_id ORDER BY step_order, rowid LIMIT 1 OFFSET ?), '')
      WHERE job_id = ?`,
    [currentStep, currentStep - 1, jobId],
  );
}

/** Ends the run if it is still the current one and goes on; false when it isn't. */
export function endWorkflowState(
  jobId: string,
  executionId: string | null,
  status: 'completed' | 'error',
): boolean {
  const { changes } = queryRun(
    `UPDATE workflow_state SET status = ?, completed_at = CURRENT_TIMESTAMP
      WHERE job_id = ? AND status = 'running' AND execution_id IS ?`,
    [status, jobId, executionId],
  );
  return changes === 1;
}

/** Whatever the run was doing, nobody goes on with it. */
export function cancelWorkflowState(jobId: string): void {
  queryRun(`UPDATE workflow_state SET status = 'cancelled' WHERE job_id = ?`, [jobId]);
}
