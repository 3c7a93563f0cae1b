import { finalOutput, getExecution } from '../../../models/jobExecutions.ts';
import { getRow } from '../../../models/mapTables/rows.ts';
import { listWrites } from '../../../models/mapTables/writes.ts';
import type { JobExecution } from '../../../shared/records/jobs.ts';
import type { TableRow } from '../../../shared/records/tables.ts';
import { RUN_FAULTS } from '../../../shared/rules/messages/runFaults.ts';
import { forbidsResult } from '../../../shared/rules/tables/lastWrite.ts';
import { jobWorker, workAs } from '../../../shared/worker.ts';
import { afterBatchWriteback } from '../closeout/index.ts';
import { updateRow } from '../tables/index.ts';
import { readOutput } from './output.ts';
import { JobStopped, waitForExecution } from './waiting.ts';

/** The rows whose runs somebody waits for, so that nothing is written back twice. */
const watched = new Set<string>();

/**
 * Waits for the end of a run that works for a row, writes its result into the row, and lets the agent who answers for the
 * node take over. Answers the run that has ended, or throws why the row has failed.
 */
export async function settleRun(executionId: string): Promise<string> {
  const { batchId, rowId } = getExecution(executionId)?.context ?? {};
  const watch = `${batchId}:${rowId}`;
  watched.add(watch);
  try {
    const run = await waitForExecution(executionId).catch(error => fail(executionId, error));
    await release(run.id, () => writeBack(run));
    return run.id;
  } finally {
    watched.delete(watch);
  }
}

/** Goes on with a row when its run has been retried and nobody waits for it any more, such as after a restart. */
export function watchRetriedExecution(executionId: string): void {
  const { batchId, rowId, deferCloseoutUntilWriteback } = getExecution(executionId)?.context ?? {};
  if (!deferCloseoutUntilWriteback || !batchId || !rowId || watched.has(`${batchId}:${rowId}`)) return;
  settleRun(executionId).catch(error =>
    console.error(
      `[TableBatch] retried execution ${executionId} settlement failed:`,
      (error as Error).message,
    ),
  );
}

/** Gives up the row that a run was started for. */
export async function fail(executionId: string, error: Error): Promise<never> {
  await release(executionId, () => {
    throw error;
  });
  throw error;
}

/** Lets the agent who answers for the node take the run over, with what has become of the row; throws if it has failed. */
async function release(executionId: string, work: () => 'written' | 'skipped'): Promise<void> {
  let status: 'written' | 'skipped' | 'failed' = 'failed';
  let failure: Error | null = null;
  try {
    status = work();
  } catch (error) {
    failure = error as Error;
  }
  try {
    await afterBatchWriteback(executionId, { status, error: failure?.message ?? null });
  } catch (error) {
    console.error(`[TableBatch] execution ${executionId} Worker 交付失败:`, (error as Error).message);
  }
  if (failure) throw failure;
}

function writeBack(run: JobExecution): 'written' | 'skipped' {
  const { rowId = '', outputMapping, writebackActor, executionError } = run.context ?? {};
  const reason = executionError || `workflow execution ${run.status}`;
  if (run.status === 'cancelled') throw new JobStopped(reason);
  if (run.status !== 'completed') throw new Error(reason);
  const row = getRow(rowId);
  if (!row) throw new Error(`row not found: ${rowId}`);
  const values = readOutput(finalOutput(run), (outputMapping ?? {}) as Record<string, string>);
  if (Object.keys(values).length === 0) return 'skipped';
  if (isOutdated(run, row)) throw new Error(RUN_FAULTS.rowChanged);
  workAs(jobWorker(run.job_id), () => updateRow(rowId, values, writebackActor));
  return 'written';
}

/** Runs that an earlier version has begun know only what the row held then; no change from before is known either. */
function isOutdated({ job_id: jobId, context }: JobExecution, { id, values }: TableRow): boolean {
  const { rowBefore = {}, rowAsked = rowBefore, outputMapping, writesBefore } = context ?? {};
  const { asked = 0, begun = 0 } = writesBefore ?? {};
  return listWrites(id).some(({ seq, fieldId, writer }) => {
    const isOther = (known: Record<string, unknown>) =>
      fieldId in known && (known[fieldId] ?? null) !== (values[fieldId] ?? null);
    const by = writer === 'user' ? 'person' : writer === jobWorker(jobId) ? 'worker' : 'others';
    const isSinceAsked = seq > asked && isOther(rowAsked);
    const isSinceBegun = seq > begun && isOther(rowBefore);
    const isFilled = fieldId in ((outputMapping ?? {}) as object);
    return forbidsResult({ by, isSinceAsked, isSinceBegun }, { isFilled });
  });
}
