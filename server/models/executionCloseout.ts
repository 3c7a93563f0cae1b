import type { CloseoutStatus } from '../shared/records/jobs.ts';
import { queryRun } from './db.ts';

/** Takes the handing back of a result upon oneself; only one of several succeeds. */
export function claimCloseout(id: string, fromStatus: CloseoutStatus = 'pending'): boolean {
  const { changes } = queryRun(
    `UPDATE job_executions SET closeout_status = 'awaiting', closeout_message = NULL, handoff_task_id = NULL,
      closed_at = NULL WHERE id = ? AND closeout_status = ?`,
    [id, fromStatus],
  );
  return changes === 1;
}

export function setCloseoutTask(id: string, taskId: string): boolean {
  const { changes } = queryRun(
    `UPDATE job_executions SET handoff_task_id = ? WHERE id = ? AND closeout_status = 'awaiting'`,
    [taskId, id],
  );
  return changes === 1;
}

export function updateCloseout(
  id: string,
  status: CloseoutStatus | null,
  message: string | null = null,
): boolean {
  const closedAt = status === 'closed' ? new Date().toISOString() : null;
  const { changes } = queryRun(
    'UPDATE job_executions SET closeout_status = ?, closeout_message = ?, closed_at = ? WHERE id = ?',
    [status, message, closedAt, id],
  );
  return changes === 1;
}

/** A run that a retry has replaced has no result to hand back. */
export function dropCloseout(id: string): void {
  updateCloseout(id, null, 'Execution replaced by retry');
  queryRun('UPDATE job_executions SET handoff_task_id = NULL WHERE id = ?', [id]);
}
