/*
 * Reads the map with one query per table and nests the rows in memory. It works from the bottom
 * up, since each level needs its children already grouped by parent: mounts, nodes, pipelines,
 * then businesses.
 */
import type {
  BusinessEntry,
  MapBusiness,
  MapLink,
  MapMount,
  MapNode,
  MapPipeline,
  MapTree,
} from '../../shared/records/map.ts';
import { queryAll } from '../db.ts';

const IN_ORDER = 'ORDER BY sort, created_at, rowid';

/** The whole map; what has lost its parent doesn't appear. */
export function listTree(): MapTree {
  // Grouping keeps the order of the rows, so the sort of the query holds within each parent too.
  const mounts = Map.groupBy(queryAll<MapMount>(`SELECT * FROM map_mounts ${IN_ORDER}`), row => row.node_id);
  const nodes = Map.groupBy(
    queryAll<MapNode>(`SELECT * FROM map_nodes ${IN_ORDER}`).map(node => ({
      ...node,
      mounts: mounts.get(node.id) ?? [],
    })),
    node => node.pipeline_id,
  );
  const pipelines = Map.groupBy(
    queryAll<MapPipeline>(`SELECT * FROM map_pipelines ${IN_ORDER}`).map(pipeline => ({
      ...pipeline,
      nodes: nodes.get(pipeline.id) ?? [],
    })),
    pipeline => pipeline.business_id,
  );
  const businesses = queryAll<MapBusiness>(`SELECT * FROM map_businesses ${IN_ORDER}`).map(
    (business): BusinessEntry => ({ ...business, pipelines: pipelines.get(business.id) ?? [] }),
  );
  // Links stay a flat list beside the tree, because they may join nodes of different pipelines.
  const links = queryAll<MapLink>('SELECT * FROM map_links ORDER BY created_at, rowid');
  return { businesses, links };
}
