import { queryAll, queryRun, runTransaction } from '../../models/db.ts';
import { failExecution } from '../../models/jobExecutions.ts';
import { RUN_FAULTS } from '../../shared/rules/messages/runFaults.ts';
import { storeFailure } from './endings.ts';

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
  const runs = queryAll<{ executionId: string; jobId: string }>(
    `SELECT id AS executionId, job_id AS jobId FROM job_executions WHERE status = 'running'`,
  );
  for (const run of runs) {
    if (!storeFailure(run, RUN_FAULTS.interrupted)) failExecution(run.executionId);
    queryRun(`UPDATE jobs SET status = 'idle' WHERE status = 'in-progress' AND id = ?`, [run.jobId]);
    queryRun(
      `UPDATE job_executions SET closeout_status = 'attention',
        closeout_message = COALESCE(closeout_message, ?) WHERE id = ? AND closeout_status = 'pending'`,
      [RUN_FAULTS.interrupted, run.executionId],
    );
  }
  return runs.length;
}

/** Results on their way back to an agent whose turn is gone. */
function endCloseouts(): number {
  const { changes } = queryRun(
    `UPDATE job_executions SET closeout_status = 'attention',
      closeout_message = COALESCE(closeout_message, ?) WHERE closeout_status IN ('pending', 'awaiting')`,
    [RUN_FAULTS.closeoutInterrupted],
  );
  queryRun(`UPDATE job_executions SET handoff_task_id = NULL WHERE closeout_status = 'attention'`);
  return changes;
}
