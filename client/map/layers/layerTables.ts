import type { BusinessTable } from '../../../server/shared/records/tables.ts';
import { readContract } from '../../../server/shared/rules/tables/nodeContract.ts';
import type { NodePlace } from '../../shared/names/businessNodes.ts';

/** A table of the business, and who has to do with it. */
export interface LayerTable extends Pick<BusinessTable, 'id' | 'name' | 'node_id'> {
  row_count?: number;
  /** The node that it was made at, and that one's pipeline; empty when the node is gone. */
  nodeName: string;
  pipeName: string;
  /** Names of the nodes that fill it, and of those that take their work from it. */
  producer: string[];
  consumers: string[];
}

export function layerTables(tables: BusinessTable[], places: ReadonlyMap<string, NodePlace>): LayerTable[] {
  const producers = new Map<string, Set<string>>();
  const consumers = new Map<string, Set<string>>();
  const note = (names: Map<string, Set<string>>, tableId: string, name: string) =>
    names.set(tableId, (names.get(tableId) ?? new Set()).add(name));
  for (const { node } of places.values()) {
    const { consumes, produces } = readContract(node);
    for (const { tableId } of consumes) note(consumers, tableId, node.name);
    for (const { tableId } of produces) note(producers, tableId, node.name);
  }
  return tables.map(table => {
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
