import { runTransaction } from '../../../models/db.ts';
import { listBatchRows } from '../../../models/mapTables/batches.ts';
import {
  forgetMove,
  keepClaim,
  listCutOffRows,
  listLeftRows,
  listMovedFields,
  listTakenRows,
} from '../../../models/mapTables/claims.ts';
import { rowsInState } from '../../../models/mapTables/findRows.ts';
import { getRow, setRowValues } from '../../../models/mapTables/rows.ts';
import type { TableRow } from '../../../shared/records/tables.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { findState } from '../../../shared/rules/tables/tableStates.ts';
import { isUnderWay } from '../../turns/index.ts';
import { announce } from './changes.ts';
import { requireTable } from './rows.ts';

interface Claim {
  fieldId: string;
  fromState: string;
  /** Where the rows go at once; without it they stay where they are until their work is done. */
  toState?: string;
}

/**
 * Hands an agent all rows that wait in a state, to work on them in this turn, the oldest first. Nobody gets them twice
 * before it ends. `unfinished` are those that this turn had taken before, and `inWork` tells who works on others that wait
 * there, too. `leftBefore` were taken and not finished in a turn that has ended; among them are those that wait no longer, as
 * the agent had moved them before the end of the backend cut it off.
 */
export function claimRows(
  tableId: string,
  { fieldId, fromState, toState }: Claim,
  actor = 'user',
  turn: { taskId: string; agentId: string } | null = null,
): { rows: TableRow[]; unfinished: TableRow[]; inWork: Worker[]; leftBefore: string[] } {
  const table = requireTable(tableId);
  const field = table.fields.find(({ id, type }) => id === fieldId && type === 'select');
  if (!field) throw new Refusal(400, `select field not found: ${fieldId}`);
  const stays = toState === undefined;
  if (!findState(field, fromState) || !(stays || findState(field, toState))) {
    throw new Refusal(400, 'claim states must be declared select options');
  }
  if (fromState === toState) throw new Refusal(400, 'claim target state must differ from source state');
  return runTransaction(() => {
    const waiting = rowsInState(fieldId, fromState, { first: 'oldest' });
    const workers = findWorkers(
      waiting.map(({ id }) => id),
      fieldId,
    );
    const isOwn = ({ id }: TableRow) => turn !== null && workers.get(id)?.taskId === turn.taskId;
    const free = waiting.filter(({ id }) => !workers.has(id));
    const freeIds = free.map(({ id }) => id);
    const cutOff = turn && !stays ? listCutOffRows(turn.agentId, fieldId, toState) : [];
    const rowIds = [...cutOff, ...freeIds];
    if (turn) keepClaim({ ...turn, fieldId, state: toState ?? fromState, rowIds, stays });
    const leftBefore = [...cutOff, ...listLeftRows(freeIds, fieldId, fromState)];
    const moved = stays ? free : free.map(row => move(row, { [fieldId]: toState }, actor));
    const rows = [...cutOff.flatMap(id => getRow(id) ?? []), ...moved];
    const inWork = waiting.flatMap(row => (isOwn(row) ? [] : (workers.get(row.id) ?? [])));
    return { rows, unfinished: waiting.filter(isOwn), inWork, leftBefore };
  });
}

function move(row: TableRow, change: Record<string, string>, actor: string): TableRow {
  const values = { ...row.values, ...change };
  setRowValues(row.id, values, actor);
  announce(row.table_id, {
    action: 'row_updated',
    rowId: row.id,
    values: change,
    previous: row.values,
    actor,
  });
  return { ...row, values, updated_by: actor };
}

interface Worker {
  /** The agent, or in words that a job runs for the row. */
  agentId: string;
  taskId?: string;
}

/**
 * Who works on rows that stay in their state meanwhile, by row. A turn that was lost with its backend, or its agent, holds
 * nothing.
 */
function findWorkers(rowIds: string[], fieldId?: string): Map<string, Worker> {
  const taken = listTakenRows(rowIds).filter(
    row => isUnderWay(row.taskId) && (!fieldId || row.fieldId === fieldId),
  );
  return new Map<string, Worker>([
    ...taken.map(({ rowId, ...worker }) => [rowId, worker] as const),
    ...listBatchRows(rowIds).map(rowId => [rowId, { agentId: 'a batch' }] as const),
  ]);
}

export const workersOf = (rowIds: string[]): Record<string, string> =>
  Object.fromEntries([...findWorkers(rowIds)].map(([rowId, { agentId }]) => [rowId, agentId]));

/**
 * Whether a turn is about to give a row another state than somebody else has decided on since the turn took the row or moved
 * it itself. That is told once: an agent that still means it may go on.
 */
export function isOvertaken(
  rowId: string,
  values: Record<string, unknown>,
  turn: { taskId: string; actor: string },
): boolean {
  const known = getRow(rowId)?.values ?? {};
  const isNew = (fieldId: string) => fieldId in values && values[fieldId] !== known[fieldId];
  if (!listMovedFields(rowId, turn).some(isNew)) return false;
  forgetMove(rowId, turn.taskId);
  return true;
}
