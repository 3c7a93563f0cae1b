import { runTransaction } from '../../../models/db.ts';
import { keepClaim } from '../../../models/mapTables/claims.ts';
import { rowsInState } from '../../../models/mapTables/findRows.ts';
import { setRowValues } from '../../../models/mapTables/rows.ts';
import type { TableRow } from '../../../shared/records/tables.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { findState } from '../../../shared/rules/tableStates.ts';
import { announce } from './changes.ts';
import { requireTable } from './rows.ts';

interface Claim {
  fieldId: string;
  fromState: string;
  toState: string;
}

/**
 * Moves all rows that wait in a state to another one, for an agent to work on them, the oldest first. Nobody else gets
 * them: who claims later finds them gone from the first state.
 */
export function claimRows(
  tableId: string,
  { fieldId, fromState, toState }: Claim,
  actor = 'user',
  turn: { taskId: string; agentId: string } | null = null,
): TableRow[] {
  const table = requireTable(tableId);
  const field = table.fields.find(({ id, type }) => id === fieldId && type === 'select');
  if (!field) throw new Refusal(400, `select field not found: ${fieldId}`);
  if (!findState(field, fromState) || !findState(field, toState)) {
    throw new Refusal(400, 'claim states must be declared select options');
  }
  if (fromState === toState) throw new Refusal(400, 'claim target state must differ from source state');
  return runTransaction(() => {
    const waiting = rowsInState(fieldId, fromState, { first: 'oldest' });
    if (turn) keepClaim({ ...turn, fieldId, state: toState, rowIds: waiting.map(({ id }) => id) });
    return waiting.map(row => {
      const values = { ...row.values, [fieldId]: toState };
      setRowValues(row.id, values, actor);
      const change = { rowId: row.id, values: { [fieldId]: toState }, previous: row.values };
      announce(tableId, { action: 'row_updated', ...change, actor });
      return { ...row, values, updated_by: actor };
    });
  });
}
