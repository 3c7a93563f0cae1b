import { countInState } from '../../../models/mapTables/counts.ts';
import { rowsInState } from '../../../models/mapTables/findRows.ts';
import type { FlowEntry, HandOffCard } from '../../../shared/records/map.ts';
import type { BusinessTable } from '../../../shared/records/tables.ts';
import { titleOfRow } from '../../../shared/rules/tables/rowTitles.ts';
import { stateField } from '../../../shared/rules/tables/tableStates.ts';
import { gone } from '../gone.ts';
import { type Facts, handOffState, readFacts } from './facts.ts';
import { suggestFor } from './suggestions.ts';

const DEFAULT_DAYS = 7;
const MAX_DAYS = 90;
const MAX_SAMPLES = 3;
const DAY_MS = 24 * 60 * 60_000;

/**
 * How many rows have gone from node to node in the last days, as far as can be told: a row that came to its state earlier
 * may have been changed otherwise since.
 */
export function flow(days?: number): FlowEntry[] {
  const facts = readFacts();
  const since = beginOf(days);
  return facts.ways
    .map(way => ({ ...way, count: countFlow(way, facts, since) }))
    .filter(({ count }) => count > 0);
}

/** As the database writes times, in UTC. */
function beginOf(days?: number): string {
  const span = Math.min(Math.max(days || DEFAULT_DAYS, 1), MAX_DAYS);
  return new Date(Date.now() - span * DAY_MS).toISOString().slice(0, 19).replace('T', ' ');
}

function countFlow({ from, to }: { from: string; to: string }, facts: Facts, since: string): number {
  return agreed(from, to, facts).reduce((sum, { table, state }) => {
    const field = stateField(table);
    return field && state ? sum + countInState(field.id, state, since) : sum;
  }, 0);
}

/** What a node takes from the tables of another one. */
const agreed = (from: string, to: string, facts: Facts) =>
  facts.contractOf(to).consumes.flatMap(entry => {
    const table = facts.table(entry.tableId);
    return table?.node_id === from ? [{ table, state: handOffState(table, entry) }] : [];
  });

/** All that the user decides between two nodes. */
export function edgeContract(fromId: string, toId: string, days?: number): HandOffCard {
  const facts = readFacts();
  const [from, to] = [facts.nodes.get(fromId), facts.nodes.get(toId)];
  if (!from || !to) throw gone('node not found');
  const isJoined = facts.ways.some(way => way.from === fromId && way.to === toId);
  return {
    from: { id: fromId, name: from.name },
    to: { id: toId, name: to.name },
    handoffs: agreed(fromId, toId, facts).map(({ table, state }) => describeHandOff(table, state, facts)),
    suggestions: suggestFor(toId, facts).filter(
      ({ kind, nodeId }) => kind === 'consumes' && nodeId === fromId,
    ),
    wiring: facts.wiringOf(toId).filter(({ tableId }) => facts.table(tableId ?? '')?.node_id === fromId),
    flow: isJoined ? countFlow({ from: fromId, to: toId }, facts, beginOf(days)) : 0,
    contract: facts.contractOf(toId),
  };
}

function describeHandOff(
  table: BusinessTable,
  state: string | null,
  facts: Facts,
): HandOffCard['handoffs'][number] {
  const field = stateField(table);
  const waiting =
    field && state ? rowsInState(field.id, state, { first: 'last changed', limit: MAX_SAMPLES }) : [];
  return {
    tableId: table.id,
    tableName: table.name,
    state,
    count: (field && state && facts.countStates(field.id)[state]) || 0,
    sampleRows: waiting.map(row => ({ id: row.id, title: titleOfRow(row, table) })),
    stateOptions: (field?.options ?? []).map(({ value, meaning = '', terminal, branch }) => ({
      value,
      meaning,
      terminal: Boolean(terminal),
      branch: Boolean(branch),
    })),
  };
}
