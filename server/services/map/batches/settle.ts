import { finalOutput, getExecution } from '../../../models/jobExecutions.ts';
import { getRow } from '../../../models/mapTables/rows.ts';
import type { JobExecution } from '../../../shared/records/jobs.ts';
import type { TableRow } from '../../../shared/records/tables.ts';
import { RUN_FAULTS } from '../../../shared/rules/messages/runFaults.ts';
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
  const { rowId = '', outputMapping, rowBefore, writebackActor, executionError } = run.context ?? {};
  const reason = executionError || `workflow execution ${run.status}`;
  if (run.status === 'cancelled') throw new JobStopped(reason);
  if (run.status !== 'completed') throw new Error(reason);
  const row = getRow(rowId);
  if (!row) throw new Error(`row not found: ${rowId}`);
  const values = readOutput(finalOutput(run), (outputMapping ?? {}) as Record<string, string>);
  if (Object.keys(values).length === 0) return 'skipped';
  if (isEdited(row, rowBefore)) throw new Error(RUN_FAULTS.rowChanged);
  updateRow(rowId, values, writebackActor);
  return 'written';
}

/** Whether the user has written into these fields since; the agents of the run may have done so themselves. */
const isEdited = ({ values, updated_by }: TableRow, before: Record<string, unknown> = {}): boolean =>
  !updated_by?.startsWith('agent:') &&
  Object.entries(before).some(([id, value]) => JSON.stringify(values[id] ?? null) !== JSON.stringify(value));
