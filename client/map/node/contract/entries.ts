import type { NodeContract, NodeStatus } from '../../../../server/shared/records/map.ts';
import type { BusinessTable } from '../../../../server/shared/records/tables.ts';
import { stateField } from '../../../../server/shared/rules/tables/tableStates.ts';

type Status = Pick<NodeStatus, 'consumes' | 'tables'>;

/** What a node takes from a table; no name when the table is gone. */
export interface InputEntry {
  tableId: string;
  /** The state at which rows are taken, declared or not. */
  state: string | null;
  /** Empty when the contract names none. */
  declaredState: string;
  tableName?: string;
  /** How many rows wait there. */
  count: number;
  /** Where the table was made. */
  nodeId?: string;
}

/** The inputs of a contract with what is known of each; one table may be named at several states. */
export function inputEntries({ consumes }: NodeContract, status: Status): InputEntry[] {
  const left = [...status.consumes];
  return consumes.map(({ tableId, state }) => {
    const sameTable = left.filter(entry => entry.tableId === tableId);
    const found = sameTable.find(entry => !state || entry.state === state) ?? sameTable[0];
    if (found) left.splice(left.indexOf(found), 1);
    return {
      tableName: found?.tableName,
      nodeId: found?.nodeId,
      count: found?.count ?? 0,
      tableId,
      state: state ?? found?.state ?? null,
      declaredState: state ?? '',
    };
  });
}

/** A table that a node fills; null when it is gone. */
export interface OutputEntry {
  tableId: string;
  table: BusinessTable | null;
  /** Made at this node: then it needs no declaration. */
  isOwn: boolean;
}

export function outputEntries(
  nodeId: string,
  { produces }: NodeContract,
  tables: BusinessTable[],
): OutputEntry[] {
  const own = tables.filter(table => table.node_id === nodeId);
  const others = produces.filter(({ tableId }) => !own.some(({ id }) => id === tableId));
  return [
    ...own.map(table => ({ tableId: table.id, table, isOwn: true })),
    ...others.map(({ tableId }) => ({
      tableId,
      table: tables.find(({ id }) => id === tableId) ?? null,
      isOwn: false,
    })),
  ];
}

/** The tables that a contract names and that aren't among these. */
export function foreignIds(contract: NodeContract | undefined, tables: BusinessTable[]): string[] {
  const named = [...(contract?.consumes ?? []), ...(contract?.produces ?? [])].map(({ tableId }) => tableId);
  return [...new Set(named)].filter(tableId => !tables.some(({ id }) => id === tableId));
}

const SHOWN_STATES = 3;

/** How many rows of a table are in its first states. */
export function distribution(tableId: string, { tables }: Status): string {
  const counts = Object.entries(tables.find(table => table.tableId === tableId)?.dist ?? {});
  return counts
    .filter(([state, count]) => state && count > 0)
    .slice(0, SHOWN_STATES)
    .map(([state, count]) => `${state}${count}`)
    .join(' · ');
}

export const stateOptions = (table?: BusinessTable) => (table && stateField(table)?.options) ?? [];

export const terminalState = (table?: BusinessTable): string =>
  stateOptions(table).find(({ terminal }) => terminal)?.value ?? '';
