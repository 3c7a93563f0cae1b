import { randomUUID } from 'node:crypto';
import { messageOf } from '../../../shared/messageOf.ts';
import type { TableRow } from '../../../shared/records/tables.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { MAX_BATCH_ROWS } from '../../../shared/rules/limits.ts';
import type { AttemptResult } from './attempt.ts';
import { capabilityOf, findBinding } from './capabilities.ts';
import type { Collaborators } from './collaborators.ts';
import type { Requested, RequestOptions } from './requests.ts';

type Values = Record<string, unknown>;

export interface BatchOptions extends RequestOptions {
  rowIds?: string[] | null;
  filters?: Values | null;
  inputMapping?: Record<string, string> | null;
  outputMapping?: Record<string, string> | null;
}

export interface BatchState {
  batchId: string;
  twinId: string;
  tableId: string;
  total: number;
  /** Also rows whose work is left to whoever is on duty. */
  done: number;
  failed: number;
  rows: { rowId: string; requestId: string; success: boolean; status?: string; error: string | null }[];
  cancelled: boolean;
  error?: string;
}

interface Working {
  /** Asks for the work at a row and does it here, */
  run: (rowId: string, options: RequestOptions) => Promise<Requested | AttemptResult>;
  /** or only asks for it. */
  request: (rowId: string, options: RequestOptions) => Promise<Requested>;
  tell: (batch: BatchState) => void;
}

/** Has the work done for some rows of a team's table, one after another, and answers at once. */
export function startTeamBatch(
  twinId: string,
  tableId: string,
  options: BatchOptions,
  { getTable, getRow, listRows }: Collaborators['tables'],
  working: Working,
): BatchState {
  if (getTable(tableId)?.teamTwinId !== twinId)
    throw new Refusal(400, '团队表不存在', { code: 'TEAM_TABLE_MISSING' });
  const capabilityKey = String(options.capabilityKey ?? '');
  capabilityOf(twinId, capabilityKey);
  const { rowIds, filters } = options;
  const rows = rowIds?.length
    ? [...new Set(rowIds)].flatMap(id => getRow(id) ?? []).filter(row => row.table_id === tableId)
    : listRows(tableId, { filters, limit: MAX_BATCH_ROWS });
  if (rows.length === 0) throw new Refusal(400, '没有匹配的团队业务行', { code: 'NO_ROWS' });
  if (rows.length > MAX_BATCH_ROWS) {
    throw new Refusal(400, `单次最多处理 ${MAX_BATCH_ROWS} 行`, { code: 'TOO_MANY_ROWS' });
  }
  const counts = { total: rows.length, done: 0, failed: 0 };
  const batch: BatchState = { batchId: randomUUID(), twinId, tableId, ...counts, rows: [], cancelled: false };
  runRows(batch, rows, options, working).catch(error => {
    batch.error = messageOf(error);
    working.tell(batch);
  });
  return batch;
}

async function runRows(
  batch: BatchState,
  rows: TableRow[],
  options: BatchOptions,
  { run, request, tell }: Working,
) {
  const { capabilityKey, actionKey, idempotent = false, input, outputMapping, inputMapping } = options;
  // Without anybody here who can do it, it is for whoever is on duty.
  const isForOthers = !findBinding(batch.twinId, String(capabilityKey));
  for (const row of rows) {
    if (batch.cancelled) return;
    const vars = Object.entries(inputMapping ?? {}).filter(
      ([, field]) => (row.values[field] ?? null) !== null,
    );
    const asked = {
      ...{ capabilityKey, actionKey, idempotent },
      input: {
        ...(input as Values),
        outputMapping: outputMapping ?? {},
        vars: Object.fromEntries(vars.map(([name, field]) => [name, row.values[field]])),
      },
    };
    const result = await (isForOthers ? request : run)(row.id, asked);
    const { requestId, syncStatus, error = null } = result;
    // What couldn't be sent yet is done later.
    const isLeft =
      !('runnerStarted' in result && result.runnerStarted) && (isForOthers || syncStatus === 'pending');
    const success = isLeft ? syncStatus !== 'conflict' : 'success' in result && result.success;
    const status = isLeft ? 'requested' : 'status' in result ? result.status : undefined;
    batch.rows.push({ rowId: row.id, requestId, success, status, error });
    batch[success ? 'done' : 'failed']++;
    tell(batch);
  }
}
