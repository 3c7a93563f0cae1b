/*
 * Gathers the rows of one business from the models into a single object, from which the definition
 * is then built. Its type is inferred from the reader, so a new property reaches the users of
 * BusinessContent without a second declaration.
 */
import { listPipelines } from '../../../../models/map/businesses.ts';
import { listBusinessKnowledge, listDataRefs } from '../../../../models/map/knowledge.ts';
import { listLinksAt } from '../../../../models/map/links.ts';
import { listMountsAt } from '../../../../models/map/mounts.ts';
import { listNodes } from '../../../../models/map/nodes.ts';
import { listTables } from '../../../../models/mapTables/tables.ts';
import type { MapBusiness } from '../../../../shared/records/map.ts';

export type BusinessContent = ReturnType<typeof readContent>;

/** All that belongs to a business, each in its order. */
export function readContent(business: MapBusiness) {
  const pipelines = listPipelines(business.id).map(row => ({ ...row, nodes: listNodes(row.id) }));
  // These are the same objects as under the pipelines, flattened pipeline by pipeline, not copies.
  const nodes = pipelines.flatMap(pipeline => pipeline.nodes);
  const nodeIds = nodes.map(({ id }) => id);
  return {
    business,
    pipelines,
    nodes,
    tables: listTables(null, business.id),
    dataRefs: listDataRefs(business.id),
    policies: listBusinessKnowledge(business.id),
    mounts: listMountsAt(nodeIds),
    links: listLinksAt(nodeIds),
  };
}
