import type { ContractSuggestion } from '../../../shared/records/map.ts';
import { type Facts, handOffState } from './facts.ts';

/** What the contract of a node could say about its own tables and those around it, and doesn't yet. */
export function suggestFor(nodeId: string, facts: Facts): ContractSuggestion[] {
  const { consumes, produces, dismissed } = facts.contractOf(nodeId);
  const suggestions: ContractSuggestion[] = [];
  for (const { id: tableId, name: tableName } of facts.tablesOf(nodeId)) {
    if (produces.some(entry => entry.tableId === tableId)) continue;
    suggestions.push({ kind: 'produces', tableId, tableName, nodeId, reason: 'own_table' });
  }

  for (const upstreamId of facts.upstreamOf(nodeId)) {
    for (const table of facts.tablesOf(upstreamId)) {
      const state = handOffState(table);
      if (consumes.some(entry => entry.tableId === table.id && (entry.state ?? null) === state)) continue;
      suggest(table.id, state, 'upstream');
    }
  }

  for (const field of facts.tablesOf(nodeId).flatMap(table => table.fields)) {
    const target = field.type === 'relation' && field.ref_table_id;
    if (!target || facts.table(target)?.node_id === nodeId) continue;
    if ([...consumes, ...suggestions].some(entry => entry.tableId === target)) continue;
    suggest(target, null, 'relation');
  }

  return suggestions.filter(
    ({ kind, tableId, state = null }) =>
      !dismissed.some(
        entry => entry.kind === kind && entry.tableId === tableId && (entry.state ?? null) === state,
      ),
  );

  function suggest(tableId: string, state: string | null, reason: 'upstream' | 'relation'): void {
    const table = facts.table(tableId);
    const owner = table && facts.nodes.get(table.node_id);
    if (!owner) return;
    const source = { tableId, tableName: table.name, nodeId: owner.id, nodeName: owner.name };
    suggestions.push({ kind: 'consumes', ...source, state, reason });
  }
}
