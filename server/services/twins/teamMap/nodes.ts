/*
 * Looks up one node of a shared business and answers with its surroundings or its contract. Both
 * lookups go through a search that builds the tree anew on each call, so they reflect the replicas
 * as they stand then and keep no state here.
 */
import type { MapNode, NodeContext, NodeContract } from '../../../shared/records/map.ts';
import { readContract } from '../../../shared/rules/tables/nodeContract.ts';
import { isTeamId } from '../../../shared/rules/tables/teamId.ts';
import { virtualTree } from './tree.ts';

/** A node of a shared business with what is around it; null for any other. */
export function virtualNodeContext(nodeId: string): NodeContext | null {
  const place = findNode(nodeId);
  if (!place) return null;
  const { business, pipeline, position } = place;
  const { nodes } = pipeline;
  // A position outside the pipeline gives an empty list: in a pipeline of three, position 0 has no
  // upstream and position 2 no downstream.
  const named = (at: number) => (nodes[at] ? [nodes[at].name] : []);
  return {
    node: {
      ...nodes[position]!,
      business_name: business.name,
      business_description: business.description,
      pipeline_name: pipeline.name,
      pipeline_description: pipeline.description,
    },
    position,
    siblingCount: nodes.length,
    upstream: named(position - 1),
    downstream: named(position + 1),
  };
}

export const virtualContract = (nodeId: string): NodeContract => readContract(virtualNode(nodeId));

function virtualNode(nodeId: string): Pick<MapNode, 'contract_json'> | null {
  const place = findNode(nodeId);
  return place && place.pipeline.nodes[place.position]!;
}

function findNode(nodeId: string) {
  // Other ids end here, before the whole tree is built for nothing.
  if (!isTeamId('node', nodeId)) return null;
  for (const business of virtualTree().businesses) {
    for (const pipeline of business.pipelines) {
      const position = pipeline.nodes.findIndex(({ id }) => id === nodeId);
      if (position >= 0) return { business, pipeline, position };
    }
  }
  return null;
}
