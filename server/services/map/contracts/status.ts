import type { Coverage, NodeChip, NodeStatus } from '../../../shared/records/map.ts';
import type { BusinessTable } from '../../../shared/records/tables.ts';
import { findState, stateField } from '../../../shared/rules/tables/tableStates.ts';
import { type Facts, handOffState, readFacts } from './facts.ts';
import { suggestFor } from './suggestions.ts';

/** What every node has to do and who does it, by node. */
export function allStatus(): Record<string, NodeChip> {
  const facts = readFacts();
  return Object.fromEntries(
    [...facts.nodes.keys()].map(nodeId => {
      const { pending, active } = statusOf(nodeId, facts);
      const suggestFrom: Record<string, number> = {};
      for (const { kind, nodeId: from } of suggestFor(nodeId, facts)) {
        if (kind === 'consumes') suggestFrom[from] = (suggestFrom[from] ?? 0) + 1;
      }
      return [nodeId, { pending, active, suggestFrom, coverage: coverageOf(nodeId, facts) }];
    }),
  );
}

export function statusOf(nodeId: string, facts: Facts): NodeStatus {
  const consumes = facts.contractOf(nodeId).consumes.flatMap(entry => {
    const table = facts.table(entry.tableId);
    if (!table) return [];
    const state = handOffState(table, entry);
    const field = stateField(table);
    const count = (field && state && facts.countStates(field.id)[state]) || 0;
    return [{ tableId: table.id, tableName: table.name, state, count, nodeId: table.node_id }];
  });
  const tables = facts.tablesOf(nodeId).map(table => describeTable(table, facts));
  return {
    pending: consumes.reduce((sum, { count }) => sum + count, 0),
    active: tables.reduce((sum, { active }) => sum + active, 0),
    consumes,
    tables,
  };
}

/** Rows are under way until they have come to an end, or to the side of it. */
function describeTable(table: BusinessTable, facts: Facts): NodeStatus['tables'][number] {
  const { id: tableId, name, row_count: rowCount } = table;
  const field = stateField(table);
  if (!field) return { tableId, name, rowCount, dist: null, active: 0 };
  const counts = facts.countStates(field.id);
  const stated = Object.values(counts).reduce((sum, count) => sum + count, 0);
  const active = Object.entries(counts).filter(([state]) => {
    const option = findState(field, state);
    return !option?.terminal && !option?.branch;
  });
  return {
    tableId,
    name,
    rowCount,
    dist: { ...counts, ...(rowCount > stated && { '': rowCount - stated }) },
    active: active.reduce((sum, [, count]) => sum + count, 0),
  };
}

function coverageOf(nodeId: string, facts: Facts): Coverage {
  const node = facts.nodes.get(nodeId);
  if (node?.execution_mode === 'manual') return 'manual';
  const types = new Set(node?.mounts.map(mount => mount.item_type));
  const hasAgent = facts.dutyOf(nodeId).length > 0;
  if (hasAgent && isHandOffOpen(nodeId, facts)) return 'handoff_pending';
  if (hasAgent || types.has('hook')) return 'automatic';
  return types.has('app') || types.has('workflow') ? 'flow' : 'unconfigured';
}

/** Whether rows are to come from another node, and nobody is woken by them. */
function isHandOffOpen(nodeId: string, facts: Facts): boolean {
  const wiring = facts.wiringOf(nodeId).filter(({ auto, enabled, precise }) => !auto && enabled && precise);
  return facts.contractOf(nodeId).consumes.some(({ tableId, state }) => {
    const table = facts.table(tableId);
    const isFromElsewhere = state !== undefined && table !== undefined && table.node_id !== nodeId;
    return isFromElsewhere && !wiring.some(entry => entry.tableId === tableId);
  });
}
