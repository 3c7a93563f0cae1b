/*
 * Keeps what data a business refers to and how its nodes use it. A reference belongs to a
 * business; a policy ties a node to a reference with a mode, a query and a place in the node's
 * order. The lists join these tables, so a policy is found from the node, the reference or the
 * business. References are added and removed singly or by business, but the policies of a node are
 * replaced as a whole.
 */
import { randomUUID } from 'node:crypto';
import type { KnowledgeMode, KnowledgePolicy, MapDataRef } from '../../shared/records/map.ts';
import { queryAll, queryGet, queryRun, runTransaction } from '../db.ts';
import { nextSort } from '../nextSort.ts';

/** What a business may use. */
export const listDataRefs = (businessId: string): MapDataRef[] =>
  queryAll('SELECT * FROM map_data_refs WHERE business_id = ? ORDER BY sort, created_at, rowid', [
    businessId,
  ]);

export function addDataRef(
  businessId: string,
  { kind, refId, alias }: { kind: MapDataRef['kind']; refId: string; alias?: string | null },
): string {
  const id = randomUUID();
  // An empty alias is stored as null. When the item behind the reference is deleted, keepNameOnMap
  // fills in its last name, but only where no alias was given.
  queryRun(
    'INSERT INTO map_data_refs (id, business_id, kind, ref_id, alias, sort) VALUES (?, ?, ?, ?, ?, ?)',
    [id, businessId, kind, refId, alias || null, nextSort('map_data_refs', 'business_id', businessId)],
  );
  return id;
}

/**
 * Ask listUsers beforehand if it matters which nodes rely on the reference: listNodeKnowledge
 * joins the references and leaves out a policy whose reference is gone.
 */
export function removeDataRef(id: string): void {
  queryRun('DELETE FROM map_data_refs WHERE id = ?', [id]);
}

export function removeDataRefsOf(businessId: string): void {
  queryRun('DELETE FROM map_data_refs WHERE business_id = ?', [businessId]);
}

/** The nodes that use a reference. */
export const listUsers = (dataRefId: string): { nodeId: string; nodeName: string; mode: KnowledgeMode }[] =>
  queryAll(
    `SELECT map_nodes.id AS nodeId, map_nodes.name AS nodeName, mode FROM map_node_knowledge
      JOIN map_nodes ON map_nodes.id = map_node_knowledge.node_id WHERE data_ref_id = ? ORDER BY map_nodes.name`,
    [dataRefId],
  );

/** What a node must know and may look up, in its order. */
export const listNodeKnowledge = (nodeId: string): KnowledgePolicy[] =>
  queryAll(
    `SELECT policy.node_id AS nodeId, policy.data_ref_id AS dataRefId, policy.mode, policy.query,
      ref.kind, ref.ref_id AS refId, ref.alias FROM map_node_knowledge AS policy
      JOIN map_data_refs AS ref ON ref.id = policy.data_ref_id
      WHERE policy.node_id = ? ORDER BY policy.sort, policy.created_at, policy.rowid`,
    [nodeId],
  );

/** The same of all nodes of a business, without what the references name. */
export const listBusinessKnowledge = (
  businessId: string,
): (Pick<KnowledgePolicy, 'nodeId' | 'dataRefId' | 'mode' | 'query'> & { nodeName: string })[] =>
  queryAll(
    `SELECT policy.node_id AS nodeId, policy.data_ref_id AS dataRefId, policy.mode, policy.query,
      node.name AS nodeName FROM map_node_knowledge AS policy
      JOIN map_nodes AS node ON node.id = policy.node_id
      JOIN map_pipelines AS pipeline ON pipeline.id = node.pipeline_id
      WHERE pipeline.business_id = ? ORDER BY policy.sort, policy.created_at, policy.rowid`,
    [businessId],
  );

export const hasKnowledge = (nodeId: string): boolean =>
  queryGet('SELECT 1 FROM map_node_knowledge WHERE node_id = ?', [nodeId]) !== null;

export function storeNodeKnowledge(
  nodeId: string,
  policies: Pick<KnowledgePolicy, 'dataRefId' | 'mode' | 'query'>[],
): void {
  // The old policies go and the new ones come in one transaction, so that a failing insert doesn't
  // leave the node with a part of its list.
  runTransaction(() => {
    queryRun('DELETE FROM map_node_knowledge WHERE node_id = ?', [nodeId]);
    // The index in the list becomes the sort: three policies get 0, 1 and 2, and listNodeKnowledge
    // gives them back in that order. An empty list leaves the node without knowledge.
    for (const [sort, { dataRefId, mode, query }] of policies.entries()) {
      queryRun(
        'INSERT INTO map_node_knowledge (node_id, data_ref_id, mode, query, sort) VALUES (?, ?, ?, ?, ?)',
        [nodeId, dataRefId, mode, query, sort],
      );
    }
  });
}

/**
 * Looks among the libraries themselves, not the references: a deleted library gives false even
 * while a reference to it stays on the map.
 */
export const isLibrary = (id: string): boolean =>
  queryGet('SELECT 1 FROM libraries WHERE id = ?', [id]) !== null;
