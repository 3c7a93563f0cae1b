/*
 * Finds what belongs to a selection, so that one choice can be followed across nodes, assets,
 * tables and references. relatedItems starts with empty sets, adds the selected id and then fills
 * the sets of the other kinds. A node leads to assets, tables and references, while each of those
 * leads back to nodes alone. Links between nodes and tables are worked out anew for a selected
 * node or table; no state is kept between calls.
 */
import type { BusinessEntry, KnowledgePolicy } from '../../../server/shared/records/map.ts';
import type { BusinessTable } from '../../../server/shared/records/tables.ts';
import { readContract } from '../../../server/shared/rules/tables/nodeContract.ts';
import { businessNodes } from '../../shared/names/businessNodes.ts';
import { keyOfMount, type LayerAsset } from './assets.ts';

/** What the user has pointed at: a node, an asset by its key, a table or a reference. */
export interface LayerSelection {
  type: 'node' | 'asset' | 'table' | 'ref';
  id: string;
}

export interface RelatedItems {
  nodes: Set<string>;
  assets: Set<string>;
  tables: Set<string>;
  refs: Set<string>;
}

interface Surroundings {
  business?: BusinessEntry | null;
  tables: Pick<BusinessTable, 'id' | 'node_id'>[];
  policies: Pick<KnowledgePolicy, 'nodeId' | 'dataRefId'>[];
  assets: LayerAsset[];
}

/** Which node has to do with which table: it is the node's own, or its contract names it. */
function nodeTableLinks({ business, tables }: Pick<Surroundings, 'business' | 'tables'>) {
  const byNode = new Map<string, Set<string>>();
  const byTable = new Map<string, Set<string>>();
  const link = (nodeId: string | null, tableId: string) => {
    // A table whose node_id is null belongs to no node and makes no link.
    if (!nodeId || !tableId) return;
    // Sets take in repeats: a table that a node owns and also names in its contract is linked
    // once.
    byNode.set(nodeId, (byNode.get(nodeId) ?? new Set()).add(tableId));
    byTable.set(tableId, (byTable.get(tableId) ?? new Set()).add(nodeId));
  };
  for (const table of tables) link(table.node_id, table.id);
  for (const { node } of businessNodes(business)) {
    const { consumes, produces } = readContract(node);
    for (const { tableId } of [...consumes, ...produces]) link(node.id, tableId);
  }
  return { byNode, byTable };
}

/** What belongs to the selection on every layer; also the selection itself. */
export function relatedItems(selection: LayerSelection | null, around: Surroundings): RelatedItems {
  const related = {
    nodes: new Set<string>(),
    assets: new Set<string>(),
    tables: new Set<string>(),
    refs: new Set<string>(),
  };
  if (!selection?.id) return related;
  const { type, id } = selection;
  // The type with an s is the key of its set, so 'ref' adds to refs. The branches below replace
  // only the sets of other kinds, so this id stays.
  related[`${type}s`].add(id);
  if (type === 'node') {
    const place = businessNodes(around.business).find(({ node }) => node.id === id);
    // An id that isn't among the nodes gives undefined here, and a Set made from undefined is
    // empty; the other lookups rely on this too.
    related.assets = new Set(place?.node.mounts.map(keyOfMount));
    related.tables = new Set(nodeTableLinks(around).byNode.get(id));
    related.refs = new Set(around.policies.filter(({ nodeId }) => nodeId === id).map(one => one.dataRefId));
  } else if (type === 'asset') {
    related.nodes = new Set(around.assets.find(({ key }) => key === id)?.nodeIds);
  } else if (type === 'table') {
    related.nodes = new Set(nodeTableLinks(around).byTable.get(id));
  } else {
    related.nodes = new Set(around.policies.filter(one => one.dataRefId === id).map(({ nodeId }) => nodeId));
  }
  return related;
}
