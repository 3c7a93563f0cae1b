/*
 * Checks a request to run a job for rows of a table, records the batch and sets it going in the
 * background, so that the caller has its id and row count while the work goes on. Each refusal
 * comes before anything is recorded. The rows then pass through `runRows` and the outcome through
 * `endBatch`, while `active` keeps a second batch of the same table and job out until the runs are
 * over.
 */
import { getJob } from '../../../models/job.ts';
import { keepTrying } from '../../../models/keepTrying.ts';
import { keepBatch, releaseBatchRows } from '../../../models/mapTables/batches.ts';
import { getRow } from '../../../models/mapTables/rows.ts';
import { lastWriteSeq } from '../../../models/mapTables/writes.ts';
import type { TableMapping } from '../../../shared/records/map.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { MAX_BATCH_ROWS } from '../../../shared/rules/limits.ts';
import { titleOfRow } from '../../../shared/rules/tables/rowTitles.ts';
import { gone } from '../gone.ts';
import { assertFieldsNamed } from '../structure/mounts.ts';
import { listRows } from '../tables/index.ts';
import { requireTable } from '../tables/rows.ts';
import { endBatch, runRows } from './runBatch.ts';
import type { StartWorkflow } from './runRow.ts';

export interface BatchRequest extends Partial<TableMapping> {
  jobId: string;
  /** Where the job works; by default at the node of the table. */
  nodeId?: string;
  /** Some rows, or else those with these values, the oldest first. */
  rowIds?: string[] | null;
  filters?: Record<string, unknown> | null;
  actor?: string;
  returnToAgentId?: string | null;
}

/** The tables and jobs whose rows are being worked on. */
const active = new Set<string>();

/** Runs a job for some rows of a table, one after another, and answers at once. */
export function startBatch(
  tableId: string,
  request: BatchRequest,
  startWorkflow: StartWorkflow,
): { batchId: string; total: number } {
  const { jobId, inputMapping = {}, outputMapping = {}, actor = 'user', returnToAgentId = null } = request;
  if (!getJob(jobId)) throw gone(`job not found: ${jobId}`);
  const key = `${tableId}:${jobId}`;
  // Nothing is awaited from here to `active.add`, so two requests can't both get past this check.
  if (active.has(key))
    throw new Refusal(400, 'batch already running for this table+job', { code: 'BATCH_RUNNING' });
  const table = requireTable(tableId);
  assertFieldsNamed(table, { inputMapping, outputMapping });
  // An empty mapping passes; the runs then write nothing back.
  if (!Object.values(outputMapping).every(name => typeof name === 'string' && name.trim())) {
    throw new Refusal(400, 'outputMapping values must be non-empty strings');
  }
  const rowIds = chooseRows(tableId, request);
  if (rowIds.length === 0) throw new Refusal(400, 'no rows matched');

  // The random part has six characters whatever is drawn: 0.5 is `0.i` in base 36 and gives
  // `i00000`.
  const id = `${Date.now().toString(36)}-${Math.random().toString(36).slice(2).padEnd(6, '0').slice(0, 6)}`;
  const { nodeId = table.node_id } = request;
  const mapping = { inputMapping, outputMapping };
  keepBatch({ id, tableId, jobId, rowIds });
  active.add(key);
  const rows = rowIds.map(rowId => {
    const row = getRow(rowId)!;
    return { id: rowId, title: titleOfRow(row, table), asked: row.values };
  });
  // Read in the same synchronous stretch as the `asked` values, so a write with a higher number
  // came after them; `isOutdated` relies on that.
  const writesBefore = lastWriteSeq();
  const batch = { id, writesBefore, table, jobId, nodeId, ...mapping, actor, returnToAgentId, startWorkflow };
  // The pair is freed even if `runRows` throws, and before `endBatch` waits for the results to be
  // looked at.
  void runRows(batch, rows)
    .finally(() => active.delete(key))
    .then(outcome => {
      // The rows are free now for the agent who looks at their results.
      keepTrying(() => releaseBatchRows(id));
      return endBatch(batch, rows, outcome);
    })
    .catch(error => console.error(`[TableBatch] ${id} 异常中止:`, error.message));
  return { batchId: id, total: rowIds.length };
}

function chooseRows(tableId: string, { rowIds, filters }: BatchRequest): string[] {
  if (!rowIds?.length) return listRows(tableId, { filters, limit: MAX_BATCH_ROWS }).map(({ id }) => id);
  // Cuts first and filters afterwards, so ids that are gone or belong to another table use up
  // places within the limit.
  return rowIds.slice(0, MAX_BATCH_ROWS).filter(id => getRow(id)?.table_id === tableId);
}
