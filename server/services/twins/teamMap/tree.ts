/*
 * Turns the stored definitions of the shared businesses into the rows that the map shows. Each
 * definition goes down from business to pipeline to node, and keys become ids through `teamId`
 * with the twin's id, so links and nodes that name the same key meet in the same id. What this
 * device has bound to a capability is added at the node. Nothing is stored, so each call reads the
 * replicas again.
 */
import type { BusinessEntry, MapMount, MapTree, NodeEntry } from '../../../shared/records/map.ts';
import type { ShellBusiness, ShellNode } from '../../../shared/records/twinShell.ts';
import { teamId } from '../../../shared/rules/tables/teamId.ts';
import { bindings, publicReplica, readTwins, type Twin } from '../twinReplica/index.ts';
import { contractOf } from './contracts.ts';

const COLOUR = '#5B6AD7';

/** The businesses that the team shares, in the form of the user's own. */
export function virtualTree(): MapTree {
  const shown = readTwins(twin => {
    if (twin.accessState === 'revoked') return [];
    const { businesses = [] } = twin.shell?.definition ?? {};
    return [{ businesses: businesses.map(business => asEntry(twin, business)), links: linksOf(twin) }];
  });
  // Numbered only after the lists are joined, since numbering per twin would start again at 0:
  // twins with two businesses and one give 0, 1 and 2.
  return {
    businesses: shown
      .flatMap(({ businesses }) => businesses)
      .map((business, sort) => ({ ...business, sort })),
    links: shown.flatMap(({ links }) => links),
  };
}

/**
 * A link without a key is named by its ends and its place, so two such links from a to b become
 * `a-b-0` and `a-b-1`. Such an id changes when the link moves in the list.
 */
const linksOf = (twin: Twin): MapTree['links'] =>
  (twin.shell?.definition.links ?? []).map(({ key, fromNodeKey, toNodeKey, label }, at) => ({
    id: teamId(twin.id, 'link', key ?? `${fromNodeKey}-${toNodeKey}-${at}`),
    from_node_id: teamId(twin.id, 'node', fromNodeKey),
    to_node_id: teamId(twin.id, 'node', toNodeKey),
    label: label ?? null,
    kind: 'ref',
    scope: 'team',
    teamTwinId: twin.id,
  }));

/**
 * Leaves out `sort`, because the place among the businesses of all twins is known only to
 * `virtualTree`.
 */
function asEntry(twin: Twin, business: ShellBusiness): Omit<BusinessEntry, 'sort'> {
  const marks = { scope: 'team', teamTwinId: twin.id } as const;
  const { activeReleaseId, syncStatus, pending, conflicts } = publicReplica(twin);
  const id = teamId(twin.id, 'business', business.key);
  return {
    id,
    name: business.name,
    description: business.description ?? null,
    color: business.color ?? COLOUR,
    ...marks,
    teamName: twin.name,
    ...{ activeReleaseId, syncStatus, pending, conflicts },
    pipelines: (business.pipelines ?? []).map((pipeline, place) => {
      // The business key is part of this id, unlike a node's, which links and capabilities name by
      // its key alone.
      const pipelineId = teamId(twin.id, 'pipeline', business.key, pipeline.key);
      return {
        id: pipelineId,
        business_id: id,
        name: pipeline.name,
        description: pipeline.description ?? null,
        sort: place,
        ...marks,
        nodes: (pipeline.nodes ?? []).map((node, at) => ({
          ...asNode(twin, node),
          pipeline_id: pipelineId,
          sort: at,
          ...marks,
        })),
      };
    }),
  };
}

function asNode(twin: Twin, node: ShellNode): Omit<NodeEntry, 'pipeline_id' | 'sort'> {
  const bound = bindings(twin.id);
  const id = teamId(twin.id, 'node', node.key);
  const capabilities = (twin.shell?.definition.capabilities ?? [])
    .filter(({ nodeKey }) => nodeKey === node.key)
    .map(capability => ({
      ...capability,
      binding: bound.find(({ capabilityKey }) => capabilityKey === capability.key) ?? null,
    }));
  // Only a bound capability becomes a mount; an unbound one stays in `capabilities` with a null
  // binding. Places are given afterwards, so if the second of three is unbound, the mounts are
  // still numbered 0 and 1.
  const mounts = capabilities.flatMap(({ key, name, binding }): Omit<MapMount, 'sort'>[] =>
    binding
      ? [
          {
            id: teamId(twin.id, 'binding', key),
            node_id: id,
            item_type: binding.itemType,
            item_id: binding.itemId,
            alias: name,
            scope: 'team',
            capabilityKey: key,
          },
        ]
      : [],
  );
  return {
    id,
    name: node.name,
    description: node.description ?? null,
    execution_mode: node.executionMode ?? null,
    contract_json: JSON.stringify(contractOf(twin, node)),
    capabilities,
    mounts: mounts.map((mount, sort) => ({ ...mount, sort })),
  };
}
