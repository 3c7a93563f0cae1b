/*
 * Stores the nodes of pipelines and describes the surroundings of each. A node has its place
 * through its pipeline and sort, and its business only through the pipeline. Names and
 * descriptions follow the same rule as those of businesses, while the execution mode can also be
 * cleared and the contract is kept as JSON. nodeContext brings together the order of the pipeline
 * and the links to tell what comes before and after a node.
 */
import { randomUUID } from 'node:crypto';
import type { MapNode, NodeContext, NodeContract } from '../../shared/records/map.ts';
import { readContract } from '../../shared/rules/tables/nodeContract.ts';
import { queryAll, queryGet, queryRun } from '../db.ts';
import { nextSort } from '../nextSort.ts';
import type { Description } from './businesses.ts';

export type ExecutionMode = MapNode['execution_mode'];

export const getNode = (id: string): MapNode | null => queryGet('SELECT * FROM map_nodes WHERE id = ?', [id]);

/** In the order of the pipeline. */
export const listNodes = (pipelineId: string): MapNode[] =>
  queryAll('SELECT * FROM map_nodes WHERE pipeline_id = ? ORDER BY sort, created_at, rowid', [pipelineId]);

/**
 * Null stands both for an unknown node and for one whose pipeline doesn't exist, as the join then
 * finds no row.
 */
export function businessOfNode(id: string): string | null {
  const found = queryGet<{ businessId: string }>(
    `SELECT map_pipelines.business_id AS businessId FROM map_nodes
      JOIN map_pipelines ON map_pipelines.id = map_nodes.pipeline_id WHERE map_nodes.id = ?`,
    [id],
  );
  return found?.businessId ?? null;
}

export function addNode(
  pipelineId: string,
  { name, description, executionMode }: Description & { executionMode?: ExecutionMode },
): string {
  const id = randomUUID();
  queryRun(
    `INSERT INTO map_nodes (id, pipeline_id, name, description, execution_mode, sort)
      VALUES (?, ?, ?, ?, ?, ?)`,
    [
      id,
      pipelineId,
      name,
      description || null,
      executionMode,
      nextSort('map_nodes', 'pipeline_id', pipelineId),
    ],
  );
  return id;
}

/** Null says that no mode is declared any more. */
export function updateNode(
  id: string,
  { name, description, ...others }: Description & { executionMode?: ExecutionMode },
): void {
  queryRun(
    'UPDATE map_nodes SET name = COALESCE(?, name), description = COALESCE(?, description) WHERE id = ?',
    [name, description, id],
  );
  // The presence of the key decides, not its value: { name: 'A' } leaves the mode alone, while {
  // executionMode: null } clears it.
  if (!('executionMode' in others)) return;
  queryRun('UPDATE map_nodes SET execution_mode = ? WHERE id = ?', [others.executionMode, id]);
}

/**
 * Moves this node alone and shifts no others. Nodes with an equal sort are listed by time of
 * creation, so a caller that reorders a pipeline has to place each node whose number changes.
 */
export function placeNode(id: string, pipelineId: string, sort: number): void {
  queryRun('UPDATE map_nodes SET pipeline_id = ?, sort = ? WHERE id = ?', [pipelineId, sort, id]);
}

export function removeNode(id: string): void {
  // What hangs on the node goes first and the node last, so after a failure on the way the node
  // can still be found and removed again.
  queryRun('DELETE FROM map_mounts WHERE node_id = ?', [id]);
  queryRun('DELETE FROM map_node_knowledge WHERE node_id = ?', [id]);
  queryRun('DELETE FROM map_links WHERE from_node_id = ? OR to_node_id = ?', [id, id]);
  queryRun('DELETE FROM map_nodes WHERE id = ?', [id]);
}

export const getContract = (nodeId: string): NodeContract => readContract(getNode(nodeId));

export function storeContract(nodeId: string, contract: NodeContract): void {
  queryRun('UPDATE map_nodes SET contract_json = ? WHERE id = ?', [JSON.stringify(contract), nodeId]);
}

/** A node with what is around it; null when there is none. */
export function nodeContext(id: string): NodeContext | null {
  // Both joins must match, so a node whose pipeline or business is missing gives null too.
  const node = queryGet<NodeContext['node']>(
    `SELECT node.id, node.name, node.description, node.sort, node.pipeline_id,
      pipeline.name AS pipeline_name, pipeline.description AS pipeline_description,
      business.name AS business_name, business.description AS business_description
      FROM map_nodes AS node JOIN map_pipelines AS pipeline ON pipeline.id = node.pipeline_id
      JOIN map_businesses AS business ON business.id = pipeline.business_id WHERE node.id = ?`,
    [id],
  );
  if (!node) return null;
  const siblings = listNodes(node.pipeline_id);
  // Counted from 0 in the order of listNodes, whereas the stored sort may have gaps or repeats.
  const position = siblings.findIndex(sibling => sibling.id === id);
  // Drops the undefined that stands beyond either end of the pipeline. In A, B, C, the node A has
  // position 0 and siblings[-1] is undefined, so it gets no neighbour upstream and B downstream.
  const names = (nodes: (MapNode | undefined)[]) => nodes.flatMap(found => (found ? [found.name] : []));
  return {
    node,
    position,
    siblingCount: siblings.length,
    upstream: [...names([siblings[position - 1]]), ...linkedNames('to_node_id', 'from_node_id', id)],
    downstream: [...names([siblings[position + 1]]), ...linkedNames('from_node_id', 'to_node_id', id)],
  };
}

type LinkEnd = 'from_node_id' | 'to_node_id';

/**
 * Follows links from one end to the other: with own as 'to_node_id' it names the nodes where links
 * to this one begin. The columns are put straight into the SQL, which is why LinkEnd admits just
 * these two names.
 */
const linkedNames = (own: LinkEnd, other: LinkEnd, id: string): string[] =>
  queryAll<{ name: string }>(
    `SELECT map_nodes.name FROM map_links JOIN map_nodes ON map_nodes.id = map_links.${other}
      WHERE map_links.${own} = ? ORDER BY map_links.created_at, map_links.rowid`,
    [id],
  ).map(({ name }) => name);
