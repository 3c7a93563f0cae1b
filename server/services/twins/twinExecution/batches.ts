import { randomUUID } from 'node:crypto';
import { messageOf } from '../../../shared/messageOf.ts';
import type { TableRow } from '../../../shared/records/tables.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { MAX_BATCH_ROWS } from '../../../shared/rules/limits.ts';
import { titleOfRow } from '../../../shared/rules/tables/rowTitles.ts';
import { teamId } from '../../../shared/rules/tables/teamId.ts';
import { requireTwin, tellFruitless } from '../twinReplica/index.ts';
import type { AttemptResult } from './attempt.ts';
import { varsOf } from './beginning.ts';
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
  /** What the rows are called, also those that are deleted meanwhile. */
  titles: Record<string, string>;
  cancelled: boolean;
  error?: string;
}

interface Working {
  /** Asks for the work at a row and does it here, */
  run: (rowId: string, options: RequestOptions) => Promise<Requested | AttemptResult>;
  /** or only asks for it. */
  request: (rowId: string, options: RequestOptions) => Promise<Requested>;
  tell: (batch: BatchState) => void;
  getRow: Collaborators['tables']['getRow'];
}

/** Has the work done for some rows of a team's table, one after another, and answers at once. */
export function startTeamBatch(
  twinId: string,
  tableId: string,
  options: BatchOptions,
  { getTable, getRow, listRows }: Collaborators['tables'],
  working: Omit<Working, 'getRow'>,
): BatchState {
  const table = getTable(tableId);
  if (table?.teamTwinId !== twinId) throw new Refusal(400, '团队表不存在', { code: 'TEAM_TABLE_MISSING' });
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
  const titles = Object.fromEntries(rows.map(row => [row.id, titleOfRow(row, table)]));
  const batch: BatchState = {
    ...{ batchId: randomUUID(), twinId, tableId, ...counts },
    ...{ rows: [], titles, cancelled: false },
  };
  runRows(batch, rows, options, { ...working, getRow }).catch(error => {
    batch.error = messageOf(error);
    working.tell(batch);
  });
  return batch;
}

async function runRows(batch: BatchState, rows: TableRow[], options: BatchOptions, working: Working) {
  const prefix = teamId(batch.twinId, 'row', '');
  const untold: Parameters<typeof tellFruitless>[1] = [];
  for (const { id: rowId } of rows) {
    if (batch.cancelled) return;
    // It may have been deleted meanwhile, which keeps none of the others from being worked on.
    const { isTold, ...result } = await runRow(batch, rowId, options, working).catch(failureOf);
    batch.rows.push({ rowId, ...result });
    batch[result.success ? 'done' : 'failed']++;
    if (!result.success && !isTold) {
      untold.push({ key: rowId.slice(prefix.length), why: result.error ?? '' });
    }
    if (batch.rows.length === batch.total) tellFruitless(requireTwin(batch.twinId), untold);
    working.tell(batch);
  }
}

type RowResult = Omit<BatchState['rows'][number], 'rowId'> & {
  /** The team hears how work has ended that was begun, and the user with it. */
  isTold: boolean;
};

function failureOf(error: unknown): RowResult {
  const reason = (error instanceof Refusal && error.code) || messageOf(error);
  return { requestId: '', success: false, status: 'failed', error: reason, isTold: false };
}

async function runRow(
  { twinId }: BatchState,
  rowId: string,
  options: BatchOptions,
  { run, request, getRow }: Working,
): Promise<RowResult> {
  const { capabilityKey, actionKey, idempotent = false, input, outputMapping, inputMapping } = options;
  const asked = {
    ...{ capabilityKey, actionKey, idempotent },
    input: {
      ...(input as Values),
      outputMapping: outputMapping ?? {},
      ...(inputMapping && Object.keys(inputMapping).length > 0 && { inputMapping }),
      // Members with an earlier version know these alone.
      vars: varsOf(getRow(rowId)?.values ?? {}, inputMapping ?? {}),
    },
  };
  // Without anybody here who can do it, it is for whoever is on duty.
  const isForOthers = !findBinding(twinId, String(capabilityKey));
  const result = await (isForOthers ? request : run)(rowId, asked);
  const { requestId, syncStatus, error = null } = result;
  const code = 'code' in result ? result.code : null;
  // What couldn't be sent yet is done later, and what a colleague was faster to take, by them.
  const isTold = 'runnerStarted' in result && result.runnerStarted;
  const isLeft = !isTold && (isForOthers || syncStatus === 'pending' || TAKEN.includes(code ?? ''));
  const success = isLeft ? syncStatus !== 'conflict' : 'success' in result && result.success;
  const status = isLeft ? 'requested' : 'status' in result ? result.status : undefined;
  return { requestId, success, status, error: error ?? (success ? null : (code ?? null)), isTold };
}

const TAKEN = ['EXECUTION_NOT_CLAIMABLE', 'EXECUTION_ALREADY_CLAIMED'];
