import { broadcast } from '../../../events/sse.ts';
import { getJob } from '../../../models/job.ts';
import { forgetBatch, keepBatch } from '../../../models/mapTables/batches.ts';
import { getRow } from '../../../models/mapTables/rows.ts';
import type { LaunchContext } from '../../../shared/records/jobs.ts';
import type { TableMapping } from '../../../shared/records/map.ts';
import type { BusinessTable, TableRow } from '../../../shared/records/tables.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { MAX_BATCH_ROWS } from '../../../shared/rules/limits.ts';
import { JOB_IN_PROGRESS } from '../../../shared/rules/runFaults.ts';
import { assertFieldsNamed } from '../structure/mounts.ts';
import { listRows } from '../tables/index.ts';
import { requireTable } from '../tables/rows.ts';
import { WHOLE_TEXT } from './output.ts';
import { fail, settleRun } from './settle.ts';
import { jobChange, waitForJob } from './waiting.ts';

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

export type StartWorkflow = (
  jobId: string,
  input: string | null,
  vars: Record<string, unknown>,
  options: Omit<LaunchContext, 'vars'>,
) => Promise<
  { success: true; executionId: string } | { success: false; error: string; executionId?: string }
>;

interface Batch extends Required<Omit<BatchRequest, 'rowIds' | 'filters'>> {
  id: string;
  table: BusinessTable;
  startWorkflow: StartWorkflow;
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
  if (!getJob(jobId)) throw new Refusal(400, `job not found: ${jobId}`);
  const key = `${tableId}:${jobId}`;
  if (active.has(key)) throw new Refusal(400, 'batch already running for this table+job');
  const table = requireTable(tableId);
  assertFieldsNamed(table, { inputMapping, outputMapping });
  if (!Object.values(outputMapping).every(name => typeof name === 'string' && name.trim())) {
    throw new Refusal(400, 'outputMapping values must be non-empty strings');
  }
  const rowIds = chooseRows(tableId, request);
  if (rowIds.length === 0) throw new Refusal(400, 'no rows matched');

  const id = `${Date.now().toString(36)}-${Math.random().toString(36).slice(2).padEnd(6, '0').slice(0, 6)}`;
  const { nodeId = table.node_id } = request;
  const mapping = { inputMapping, outputMapping };
  keepBatch({ id, tableId, jobId, rowIds });
  active.add(key);
  void runBatch({ id, table, jobId, nodeId, ...mapping, actor, returnToAgentId, startWorkflow }, rowIds)
    .then(() => forgetBatch(id))
    .catch(error => console.error(`[TableBatch] ${id} 异常中止:`, error.message))
    .finally(() => active.delete(key));
  return { batchId: id, total: rowIds.length };
}

function chooseRows(tableId: string, { rowIds, filters }: BatchRequest): string[] {
  if (!rowIds?.length) return listRows(tableId, { filters, limit: MAX_BATCH_ROWS }).map(({ id }) => id);
  return rowIds.slice(0, MAX_BATCH_ROWS).filter(id => getRow(id)?.table_id === tableId);
}

/** A row that fails doesn't keep the others from being worked on. */
async function runBatch(batch: Batch, rowIds: string[]): Promise<void> {
  const failures: { rowId: string; reason: string }[] = [];
  const log = `[TableBatch] ${batch.id}`;
  for (const [index, rowId] of rowIds.entries()) {
    try {
      await runRow(batch, rowId);
      console.log(`${log} 行 ${rowId} 执行并写回完成（${index + 1}/${rowIds.length}）`);
    } catch (error) {
      const reason = (error as Error).message;
      console.warn(`${log} 行 ${rowId} 失败:`, reason);
      failures.push({ rowId, reason });
    }
  }
  const [total, failed] = [rowIds.length, failures.length];
  console.log(`${log} 完成：${total - failed} 成功 / ${failed} 失败（actor=${batch.actor}）`);
  broadcast('table_batch_done', {
    batchId: batch.id,
    tableId: batch.table.id,
    jobId: batch.jobId,
    total,
    done: total - failed,
    failed,
    failedRows: failures.map(({ rowId }) => rowId),
    failures,
  });
}

async function runRow(batch: Batch, rowId: string): Promise<void> {
  const { jobId, table, outputMapping } = batch;
  for (;;) {
    await waitForJob(jobId);
    const row = getRow(rowId);
    if (!row) throw new Error(`row not found: ${rowId}`);
    const { input, vars } = inputOf(row, batch);
    const started = await batch.startWorkflow(jobId, input, vars, {
      nodeId: batch.nodeId,
      tableId: table.id,
      rowId,
      batchId: batch.id,
      returnToAgentId: batch.returnToAgentId ?? undefined,
      deferCloseoutUntilWriteback: true,
      outputMapping,
      writebackActor: batch.actor,
      outputFields: [...new Set(Object.values(outputMapping))].filter(name => name !== WHOLE_TEXT),
    });
    if (started.success) return settleRun(started.executionId);
    const error = new Error(started.error || 'workflow start failed');
    if (started.executionId) return fail(started.executionId, error);
    if (started.error !== JOB_IN_PROGRESS) throw error;
    // Somebody else was faster.
    await jobChange();
  }
}

/** What the job gets of a row: the fields that it has inputs for, or else all. */
function inputOf({ values }: TableRow, { table, inputMapping }: Batch) {
  const wanted = Object.entries(inputMapping);
  const pairs = wanted.length > 0 ? wanted : table.fields.map(({ id }) => [null, id] as const);
  const lines: string[] = [];
  const vars: Record<string, string> = {};
  for (const [key, fieldId] of pairs) {
    const value = values[fieldId] ?? null;
    if (value === null || (key === null && value === '')) continue;
    if (key !== null) vars[key] = String(value);
    lines.push(`${table.fields.find(({ id }) => id === fieldId)?.name}：${value}`);
  }
  return { input: lines.join('\n') || null, vars };
}
