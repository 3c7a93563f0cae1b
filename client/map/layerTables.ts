/*
 * Adds to each table the node and pipeline it was made at, and the names of the nodes whose
 * contracts fill it or take from it. The names are first gathered by table id over all places and
 * then looked up table by table, so a contract entry for a table outside the list has no effect.
 */
import type { BusinessTable } from '../../server/shared/records/tables.ts';
import { nodeContract } from './contract.ts';
import type { NodePlace } from './store/map.ts';

/** The tables of a business with the names of the nodes that have to do with them. */
export function describeTables(tables: BusinessTable[], places: ReadonlyMap<string, NodePlace>) {
  const producers = new Map<string, Set<string>>();
  const consumers = new Map<string, Set<string>>();
  // A set keeps each name once, so two nodes of the same name appear as one.
  const note = (names: Map<string, Set<string>>, tableId: string, name: string) =>
    names.set(tableId, (names.get(tableId) ?? new Set()).add(name));
  for (const { node } of places.values()) {
    const { consumes, produces } = nodeContract(node);
    for (const { tableId } of consumes) note(consumers, tableId, node.name);
    for (const { tableId } of produces) note(producers, tableId, node.name);
  }
  return tables.map(table => {
    // The node may be gone; both names are then empty strings.
    const home = places.get(table.node_id);
    return {
      ...table,
      nodeName: home?.node.name ?? '',
      pipeName: home?.pipeline.name ?? '',
      producer: [...(producers.get(table.id) ?? [])],
      consumers: [...(consumers.get(table.id) ?? [])],
    };
  });
}
