/*
 * Writes the warnings about states that are gone from a select field but still have rows or
 * waiting nodes, and about contracts that name a state their table lacks. describeLostStates takes
 * the field as it was and reads the present field, row counts and contracts itself, so it has to
 * run after the change. Both exported functions give an empty string when there is nothing to
 * tell, so that callers can append the result as it is.
 */
import { getNode } from '../../../models/map/nodes.ts';
import { countStates } from '../../../models/mapTables/counts.ts';
import { getField } from '../../../models/mapTables/fields.ts';
import { tableRefs } from '../../../models/mapTables/references.ts';
import type { NodeContract } from '../../../shared/records/map.ts';
import type { BusinessTable, TableField } from '../../../shared/records/tables.ts';
import { readContract } from '../../../shared/rules/tables/nodeContract.ts';

const quote = (state: string): string => `「${state}」`;
const statesOf = (field?: TableField | null): string[] => (field?.options ?? []).map(({ value }) => value);

/** Further lines on the rows and nodes that count on states which a field had before and has no longer. */
export function describeLostStates(before: TableField): string {
  const now = getField(before.id);
  const states = statesOf(now);
  // With "new, done" before and "new, closed" now, only "done" is lost. A renamed state therefore
  // counts as lost under its old name.
  const lost = statesOf(before).filter(state => !states.includes(state));
  if (lost.length === 0) return '';
  // A deleted field has no states to count rows by; the empty record then keeps the line on rows
  // out.
  const counts = now ? countStates(before.id) : {};
  const rows = lost.filter(state => counts[state]).map(state => `${quote(state)} (${counts[state]})`);
  const nodes = nodesWaitingFor(lost, before.table_id);
  return [
    rows.length > 0 &&
      `\nRows are left in states that the field no longer has: ${rows.join(', ')}. options_json replaces all options: call again with these among them if they were to stay, or give the rows another state.`,
    nodes.length > 0 &&
      `\nNodes wait for states that the table no longer has: ${nodes.join('; ')}. Correct that with set_node_contract.`,
  ]
    .filter(Boolean)
    .join('');
}

function nodesWaitingFor(lost: string[], table: string): string[] {
  return tableRefs(table).contracts.flatMap(({ nodeId, nodeName }) => {
    // Entries that name no state are passed over, as they don't depend on the options.
    const waits = readContract(getNode(nodeId)).consumes.flatMap(({ tableId, state }) =>
      tableId === table && state && lost.includes(state) ? quote(state) : [],
    );
    return waits.length > 0 ? [`${nodeName} (${nodeId}) ${waits.join(', ')}`] : [];
  });
}

/** Further lines on the states for which a node would wait in vain. */
export function describeMissingStates(
  { consumes }: NodeContract,
  getTable: (id: string) => BusinessTable | null,
): string {
  return consumes
    .flatMap(({ tableId, state }) => {
      const table = getTable(tableId);
      // The states of all the table's fields are pooled, so a state counts as known whichever
      // select field has it.
      const states = table?.fields.flatMap(statesOf) ?? [];
      if (!table || !state || states.includes(state)) return [];
      const known = states.map(quote).join(', ') || 'none';
      return `\nNo row will come: the table 《${table.name}》 has no state ${quote(state)}. It has: ${known}.`;
    })
    .join('');
}
