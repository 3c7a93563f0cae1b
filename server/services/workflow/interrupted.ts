import { t } from '../../i18n/index.ts';
import { queryAll, queryRun, runTransaction } from '../../models/db.ts';
import { getJob } from '../../models/job.ts';
import { failExecution } from '../../models/jobExecutions.ts';
import { RUN_FAULTS } from '../../shared/rules/messages/runFaults.ts';
import { ownAgentName, resolveStepAgent } from './agents.ts';
import { currentStepOf, storeFailure, tellFailure } from './endings.ts';

/**
 * Ends the runs that an earlier backend was working on when it ended, so that their jobs can be started again or go on
 * from the step that failed. The user finds a notice of each.
 */
export function reconcileInterrupted(): void {
  try {
    const [runs, closeouts] = runTransaction(() => [endRuns(), endCloseouts()]);
    for (const jobId of runs) tell(jobId);
    if (runs.length + closeouts === 0) return;
    console.log(`[ExecutionCloseout] ${runs.length} 个在飞执行、${closeouts} 个中断的收尾标记为待处理`);
  } catch (error) {
    // A full disk doesn't keep the backend from starting; the patrol ends these runs later.
    console.error('[ExecutionCloseout] Interrupted runs could not be ended:', (error as Error).message);
  }
}

/** Answers the jobs whose runs have failed. */
function endRuns(): string[] {
  const runs = queryAll<{ executionId: string; jobId: string }>(
    `SELECT id AS executionId, job_id AS jobId FROM job_executions WHERE status = 'running'`,
  );
  const failed: string[] = [];
  for (const run of runs) {
    if (storeFailure(run, RUN_FAULTS.interrupted)) failed.push(run.jobId);
    else failExecution(run.executionId);
    queryRun(`UPDATE jobs SET status = 'idle' WHERE status = 'in-progress' AND id = ?`, [run.jobId]);
    queryRun(
      `UPDATE job_executions SET closeout_status = 'attention',
        closeout_message = COALESCE(closeout_message, ?) WHERE id = ? AND closeout_status = 'pending'`,
      [RUN_FAULTS.interrupted, run.executionId],
    );
  }
  return failed;
}

function tell(jobId: string): void {
  const agent = workerOf(jobId);
  tellFailure({ jobId, agent }, t('workflow.error.interrupted'), agent && ownAgentName(agent));
}

function workerOf(jobId: string): string | null {
  const job = getJob(jobId);
  const step = currentStepOf(jobId);
  return (job && step ? resolveStepAgent(step, job) : job?.agent) ?? null;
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
