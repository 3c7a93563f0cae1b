import { RUN_FAULTS } from '../../shared/rules/messages/runFaults.ts';
import { BATCH_ID, ROW_ID, WRITEBACK, WRITEBACK_FAILURE } from '../contextMembers.ts';
import { queryAll, queryRun, runTransaction } from '../db.ts';

/** Rows of a table, for each of which a job is to run. */
export interface KeptBatch {
  id: string;
  tableId: string;
  jobId: string;
  rowIds: string[];
}

export function keepBatch({ id, tableId, jobId, rowIds }: KeptBatch): void {
  queryRun('INSERT INTO map_batches (id, table_id, job_id, rows_json) VALUES (?, ?, ?, ?)', [
    id,
    tableId,
    jobId,
    JSON.stringify(rowIds),
  ]);
}

/** No job runs for the rows any more; how that has ended is still to be told. */
export function releaseBatchRows(id: string): void {
  queryRun('UPDATE map_batches SET is_over = 1 WHERE id = ?', [id]);
}

export function forgetBatch(id: string): void {
  queryRun('DELETE FROM map_batches WHERE id = ?', [id]);
}

/** Those among some rows for which a job runs, or will as soon as it has done others. */
export const listBatchRows = (rowIds: string[]): string[] =>
  queryAll<{ rowId: string }>(
    `SELECT DISTINCT row.value AS rowId FROM map_batches, json_each(rows_json) AS row
      WHERE NOT is_over AND row.value IN (SELECT value FROM json_each(?))`,
    [JSON.stringify(rowIds)],
  ).map(({ rowId }) => rowId);

export interface UnfinishedBatch extends Omit<KeptBatch, 'rowIds'> {
  /** Those that no run has done, whether one has begun, and why it has failed if it was over. */
  rows: { id: string; isBegun: boolean; failure: string | null }[];
}

/** For a mini app, a workflow of its own runs. */
const JOBS = `SELECT job_id FROM map_batches
  UNION SELECT workflow_job_id FROM app_workflows WHERE app_job_id IN (SELECT job_id FROM map_batches)`;
/** A result that the agent on duty won't have counts as none, but not if they have only not yet looked at it. */
const REFUSAL = `CASE WHEN ${WRITEBACK} <> 'failed' AND closeout_status = 'attention' AND closeout_message IS NOT ?
  THEN COALESCE(closeout_message, '') END`;
/** Each run is read once: there may be thousands, with a book of knowledge each. */
const RUNS = `SELECT ${BATCH_ID} AS batchId, ${ROW_ID} AS rowId, ${WRITEBACK} AS writeback,
    COALESCE(${WRITEBACK_FAILURE}, ${REFUSAL}) AS failure, rowid AS place
  FROM job_executions WHERE job_id IN (${JOBS}) AND ${BATCH_ID} IN (SELECT id FROM map_batches)`;

/** Forgets all batches; answers what they had still to do. */
export function endBatches(): UnfinishedBatch[] {
  const runs = 'FROM run WHERE run.batchId = batch.id AND run.rowId = row.value';
  const row = `json_object('id', row.value, 'isBegun', EXISTS (SELECT 1 ${runs}),
    'failure', (SELECT failure ${runs} ORDER BY place DESC LIMIT 1))`;
  return runTransaction(() => {
    const batches = queryAll<Omit<KeptBatch, 'rowIds'> & { rows: string }>(
      `WITH run AS MATERIALIZED (${RUNS})
        SELECT batch.id, table_id AS tableId, job_id AS jobId, json_group_array(${row}) AS rows
        FROM map_batches AS batch, json_each(rows_json) AS row
        WHERE NOT EXISTS (SELECT 1 ${runs} AND writeback IS NOT NULL AND failure IS NULL) GROUP BY batch.id`,
      [RUN_FAULTS.closeoutInterrupted],
    );
    queryRun('DELETE FROM map_batches');
    return batches.map(({ rows, ...batch }) => ({ ...batch, rows: JSON.parse(rows) }));
  });
}
