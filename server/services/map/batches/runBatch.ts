import { broadcast } from '../../../events/sse.ts';
import { runTransaction } from '../../../models/db.ts';
import { keepTrying } from '../../../models/keepTrying.ts';
import { forgetBatch } from '../../../models/mapTables/batches.ts';
import type { NamedRow } from '../../../shared/rules/tables/rowLines.ts';
import { type Batch, type BatchRow, runRow } from './runRow.ts';
import { tellRows } from './tellRows.ts';
import { JobStopped, waitForLook } from './waiting.ts';

type FailedRow = NamedRow & { remark: string };

/** How the runs for the rows of a batch have ended. */
interface Outcome {
  failed: FailedRow[];
  /** Whoever stops the job means all rows: the one that it was at, and those behind. */
  stopped: NamedRow[];
  /** The rows whose results the agent on duty won't have, or nobody, once all are looked at. */
  refused: Promise<FailedRow | null>[];
}

/**
 * Runs a job for one row after another. A row that fails doesn't keep the others from being worked on, nor does the agent who
 * looks at the results.
 */
export async function runRows(batch: Batch, rows: BatchRow[]): Promise<Outcome> {
  const log = `[TableBatch] ${batch.id}`;
  const outcome: Outcome = { failed: [], stopped: [], refused: [] };
  for (const [index, row] of rows.entries()) {
    try {
      const runId = await runRow(batch, row);
      console.log(`${log} 行 ${row.id} 执行并写回完成（${index + 1}/${rows.length}）`);
      outcome.refused.push(waitForLook(runId).then(remark => (remark === null ? null : { ...row, remark })));
    } catch (error) {
      const { message: remark } = error as Error;
      console.warn(`${log} 行 ${row.id} 失败:`, remark);
      outcome.failed.push({ ...row, remark });
      if (error instanceof JobStopped) {
        outcome.stopped = rows.slice(index);
        break;
      }
    }
  }
  return outcome;
}

/** Tells how a batch has ended, once all its results have been looked at. */
export async function endBatch(batch: Batch, rows: NamedRow[], { stopped, ...outcome }: Outcome) {
  const refused = (await Promise.all(outcome.refused)).filter(row => row !== null);
  const failed = [...outcome.failed, ...refused];
  const unstarted = stopped.slice(1);
  const done = rows.length - failed.length - unstarted.length;
  console.log(`[TableBatch] ${batch.id} 完成：${done} 成功 / ${failed.length} 失败（actor=${batch.actor}）`);
  const broken = failed.filter(({ id }) => id !== stopped[0]?.id);
  // What couldn't be told is told at the next start.
  keepTrying(() =>
    runTransaction(() => {
      tellRows('batchFailed', batch, broken);
      tellRows('batchStopped', batch, stopped);
      forgetBatch(batch.id);
    }),
  );
  broadcast('table_batch_done', {
    batchId: batch.id,
    tableId: batch.table.id,
    jobId: batch.jobId,
    total: rows.length,
    done,
    failed: failed.length,
    failedRows: failed.map(({ id }) => id),
    failures: failed.map(({ id, remark }) => ({ rowId: id, reason: remark })),
    titles: Object.fromEntries([...failed, ...unstarted].map(({ id, title }) => [id, title])),
    ...(stopped.length > 0 && { unstarted: unstarted.map(({ id }) => id) }),
  });
}
