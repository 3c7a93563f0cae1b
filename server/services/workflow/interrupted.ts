import { queryAll, queryRun, runTransaction } from '../../models/db.ts';
import { failExecution } from '../../models/jobExecutions.ts';
import { getStepsForJob } from '../../models/jobSteps.ts';

/**
 * Ends the runs that an earlier backend was working on when it ended, so that their jobs can be started again or go on
 * from the step that failed. Nobody hears of it, as nobody is connected yet.
 */
export function reconcileInterrupted(): void {
  try {
    const [runs, closeouts] = runTransaction(() => [endRuns(), endCloseouts()]);
    if (runs + closeouts === 0) return;
    console.log(`[ExecutionCloseout] ${runs} 个在飞执行、${closeouts} 个中断的收尾标记为待处理`);
  } catch (error) {
    // A full disk doesn't keep the backend from starting; the patrol ends these runs later.
    console.error('[ExecutionCloseout] Interrupted runs could not be ended:', (error as Error).message);
  }
}

function endRuns(): number {
  const running = `SELECT job_id FROM job_executions WHERE status = 'running'`;
  queryRun(`UPDATE job_steps SET status = 'error' WHERE status = 'in-progress' AND job_id IN (${running})`);
  queryRun(
    `UPDATE workflow_state SET status = 'error', completed_at = CURRENT_TIMESTAMP
      WHERE execution_id IN (SELECT id FROM job_executions WHERE status = 'running')`,
  );
  queryRun(`UPDATE jobs SET status = 'idle' WHERE status = 'in-progress' AND id IN (${running})`);

  const runs = queryAll<{ id: string; job_id: string }>(
    `SELECT id, job_id FROM job_executions WHERE status = 'running'`,
  );
  for (const { id, job_id } of runs) {
    failExecution(id, getStepsForJob(job_id));
    queryRun(
      `UPDATE job_executions SET handoff_task_id = NULL,
        closeout_message = CASE closeout_status WHEN 'pending'
          THEN COALESCE(closeout_message, 'Execution interrupted by server restart') ELSE closeout_message END,
        closeout_status = CASE closeout_status WHEN 'pending' THEN 'attention' ELSE closeout_status END
        WHERE id = ?`,
      [id],
    );
  }
  return runs.length;
}

/** Results on their way back to an agent whose turn is gone. */
function endCloseouts(): number {
  return queryRun(
    `UPDATE job_executions SET closeout_status = 'attention', handoff_task_id = NULL,
      closeout_message = COALESCE(closeout_message, 'Worker handoff interrupted by server restart')
      WHERE closeout_status IN ('pending', 'awaiting')`,
  ).changes;
}
