import { jobToStart } from '../../../models/appWorkflows.ts';
import { getRow } from '../../../models/mapTables/rows.ts';
import { lastWriteSeq } from '../../../models/mapTables/writes.ts';
import type { Failure } from '../../../shared/failed.ts';
import type { LaunchContext } from '../../../shared/records/jobs.ts';
import type { TableMapping } from '../../../shared/records/map.ts';
import type { BusinessTable, RowValues, TableRow } from '../../../shared/records/tables.ts';
import { JOB_IN_PROGRESS } from '../../../shared/rules/messages/runFaults.ts';
import type { NamedRow } from '../../../shared/rules/tables/rowLines.ts';
import { WHOLE_TEXT } from './output.ts';
import { fail, settleRun } from './settle.ts';
import { jobChange, waitForJob } from './waiting.ts';

export type StartWorkflow = (
  jobId: string,
  input: string | null,
  vars: Record<string, unknown>,
  options: Omit<LaunchContext, 'vars'>,
) => Promise<{ success: true; executionId: string } | (Failure & { executionId?: string })>;

/** A job that runs for rows of a table. */
export interface Batch extends TableMapping {
  id: string;
  /** The last change of any row when the batch was started. */
  writesBefore: number;
  table: BusinessTable;
  jobId: string;
  /** Where the job works. */
  nodeId: string;
  actor: string;
  returnToAgentId: string | null;
  startWorkflow: StartWorkflow;
}

export interface BatchRow extends NamedRow {
  /** What it held when the batch was started. */
  asked: RowValues;
}

/** Runs the job for one row as soon as it is free; answers the run, or throws why the row has failed. */
export async function runRow(batch: Batch, { id: rowId, asked }: BatchRow): Promise<string> {
  const { table, inputMapping, outputMapping } = batch;
  const filled = Object.keys(outputMapping);
  const jobId = jobToStart(batch.jobId);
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
      rowBefore: pick(row.values, [...filled, ...Object.values(inputMapping)]),
      rowAsked: pick(asked, filled),
      writesBefore: { asked: batch.writesBefore, begun: lastWriteSeq() },
      writebackActor: batch.actor,
      outputFields: [...new Set(Object.values(outputMapping))].filter(name => name !== WHOLE_TEXT),
    });
    if (started.success) return settleRun(started.executionId);
    const error = new Error(started.error || 'workflow start failed');
    if (started.executionId) return fail(started.executionId, error);
    if (started.code !== JOB_IN_PROGRESS) throw error;
    // Somebody else was faster.
    await jobChange();
  }
}

const pick = (values: RowValues, fieldIds: string[]): RowValues =>
  Object.fromEntries(fieldIds.map(id => [id, values[id] ?? null]));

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
