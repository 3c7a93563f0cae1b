import { broadcast } from '../../../events/sse.ts';
import type { NamedRow } from '../../../shared/rules/tables/rowLines.ts';
import { type Batch, runRow } from './runRow.ts';
import { tellRows } from './tellRows.ts';
import { JobStopped } from './waiting.ts';

/** Runs a job for one row after another. A row that fails doesn't keep the others from being worked on. */
export async function runBatch(batch: Batch, rows: NamedRow[]): Promise<void> {
  const log = `[TableBatch] ${batch.id}`;
  const failed: (NamedRow & { remark: string })[] = [];
  /** Whoever stops the job means all rows: the one that it is at, and those behind. */
  let stopped: NamedRow[] = [];
  for (const [index, row] of rows.entries()) {
    try {
      await runRow(batch, row.id);
      console.log(`${log} 行 ${row.id} 执行并写回完成（${index + 1}/${rows.length}）`);
    } catch (error) {
      const { message: remark } = error as Error;
      console.warn(`${log} 行 ${row.id} 失败:`, remark);
      failed.push({ ...row, remark });
      if (error instanceof JobStopped) {
        stopped = rows.slice(index);
        break;
      }
    }
  }

  const unstarted = stopped.slice(1);
  const done = rows.length - failed.length - unstarted.length;
  console.log(`${log} 完成：${done} 成功 / ${failed.length} 失败（actor=${batch.actor}）`);
  const broken = failed.filter(({ id }) => id !== stopped[0]?.id);
  tellRows('batchFailed', batch, broken);
  tellRows('batchStopped', batch, stopped);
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
