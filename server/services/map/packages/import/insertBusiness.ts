/*
 * Writes the rows of a new business: first the business itself, then pipelines with their nodes,
 * tables with their fields, mounts, knowledge and links. One NewIds goes through all the steps, so
 * that a key named in several places leads to the same new id. The definition has to be checked
 * for dangling references beforehand, and the bindings must come from the same definition, as
 * neither is checked again here.
 */
import { randomUUID } from 'node:crypto';
import { insertMapRow } from '../../../../models/map/insertRow.ts';
import { nextSort } from '../../../../models/nextSort.ts';
import type { ShellRelease, ShellTable } from '../../../../shared/records/twinShell.ts';
import type { LocalExample } from '../examples.ts';
import { readMetadata } from '../metadata.ts';
import type { Bindings } from './bindings.ts';
import type { CheckedDefinition } from './checkDefinition.ts';
import { contractJson, mappingsJson, NewIds } from './newIds.ts';

interface NewBusiness {
  id: string;
  name: string;
  definition: CheckedDefinition;
  bindings: Bindings;
  release: ShellRelease;
  examples: LocalExample[];
}

/**
 * Stores a business from a package, to be called in a transaction. Everything gets an id of its own and keeps its key, by
 * which it travels on. Answers the nodes where agents are on duty, and how much there is.
 */
export function insertBusiness(given: NewBusiness) {
  const { id, definition, bindings } = given;
  const { business, tables, capabilities, dataRefs } = definition;
  const ids = new NewIds();
  insertDescription(given);
  insertPipelines(id, definition, ids);
  // The position in the package becomes the sort, so tables keep their order.
  for (const [sort, table] of tables.entries()) insertTable(id, { ...table, sort }, ids);
  insertMounts(definition, bindings, ids);
  insertKnowledge(id, definition, bindings, ids);
  insertLinks(definition, ids);

  // A node with two agents appears once in the set, so it is wired once.
  const onDuty = capabilities.filter(({ kind }) => kind === 'agent');
  // Capabilities are counted by their bindings, not by the definition: with three declared and one
  // hook left unbound, the answer is 2.
  return {
    dutyNodes: new Set(onDuty.map(({ nodeKey }) => ids.node(nodeKey))),
    imported: {
      pipelines: business.pipelines.length,
      nodes: nodesOf(definition).length,
      tables: tables.length,
      fields: tables.flatMap(({ fields }) => fields).length,
      capabilities: bindings.capabilities.size,
      dataRefs: dataRefs.length,
    },
  };
}

const nodesOf = ({ business }: CheckedDefinition) => business.pipelines.flatMap(({ nodes }) => nodes);

function insertDescription({ id, name, definition: { business }, release, examples }: NewBusiness): void {
  // The name is the one settled for this import, while logical_key stays the packaged key. The
  // metadata is read from the release's definition and joined by the copied examples, the release
  // it came from and the time of confirmation.
  insertMapRow('map_businesses', {
    id,
    name,
    description: business.description,
    color: business.color,
    sort: nextSort('map_businesses'),
    logical_key: business.key,
    package_json: JSON.stringify({
      ...readMetadata({ package_json: JSON.stringify(release.definition) }, { examples }),
      sourceReleaseId: release.releaseId,
      permissionsConfirmedAt: new Date().toISOString(),
    }),
  });
}

function insertPipelines(business_id: string, { business }: CheckedDefinition, ids: NewIds): void {
  for (const [sort, { key, name, description, nodes }] of business.pipelines.entries()) {
    // A random id is enough here, as nothing in the definition refers to a pipeline by key; its
    // nodes get the id directly.
    const pipeline_id = randomUUID();
    insertMapRow('map_pipelines', {
      id: pipeline_id,
      business_id,
      name,
      description,
      sort,
      logical_key: key,
    });
    // This sort starts again at 0 in each pipeline and hides the outer one.
    for (const [sort, node] of nodes.entries()) {
      insertMapRow('map_nodes', {
        id: ids.node(node.key),
        pipeline_id,
        name: node.name,
        description: node.description,
        execution_mode: node.executionMode,
        contract_json: contractJson(node, ids),
        sort,
        logical_key: node.key,
      });
    }
  }
}

function insertTable(business_id: string, table: ShellTable & { sort: number }, ids: NewIds): void {
  const { key, name, icon, nodeKey, fields, sort } = table;
  const id = ids.table(key);
  // A table without a node is stored under a made-up node id that contains the business's id, so
  // it still has a place of its own in each business.
  const node_id = nodeKey ? ids.node(nodeKey) : `detached:${business_id}`;
  insertMapRow('map_tables', { id, node_id, business_id, name, icon, sort, logical_key: key });
  // Field ids are asked for by table key and field key together, so two tables can both have a
  // field "name". A reference may point at a table further down the list, because its id is handed
  // out by key before its row is written.
  for (const [sort, field] of fields.entries()) {
    insertMapRow('map_table_fields', {
      id: ids.field(key, field.key),
      table_id: id,
      name: field.name,
      type: field.type,
      options_json: field.options && JSON.stringify(field.options),
      ref_table_id: field.refTableKey && ids.table(field.refTableKey),
      required: Number(field.required),
      sort,
      logical_key: field.key,
    });
  }
}

function insertMounts({ capabilities, tables }: CheckedDefinition, bindings: Bindings, ids: NewIds): void {
  for (const capability of capabilities) {
    const item_id = bindings.capabilities.get(capability.key);
    // A hook for which the user chose nothing has no binding, and gets no mount.
    if (!item_id) continue;
    insertMapRow('map_mounts', {
      id: randomUUID(),
      node_id: ids.node(capability.nodeKey),
      item_type: capability.kind,
      item_id,
      alias: capability.name,
      config_json: mappingsJson(capability, tables, ids),
      sort: 0,
      logical_key: capability.key,
    });
  }
}

function insertKnowledge(
  business_id: string,
  definition: CheckedDefinition,
  bindings: Bindings,
  ids: NewIds,
): void {
  // The references are stored for the whole business first, and the nodes then point at them by
  // the same ids.
  for (const [sort, { key, kind, name }] of definition.dataRefs.entries()) {
    const ref_id = bindings.dataRefs.get(key);
    const id = ids.dataRef(key);
    insertMapRow('map_data_refs', { id, business_id, kind, ref_id, alias: name, sort, logical_key: key });
  }
  for (const { key, knowledge } of nodesOf(definition)) {
    // The order is kept for each node separately: its first reference has sort 0, whatever that
    // reference's place in the business.
    for (const [sort, { dataRefKey, mode, query }] of knowledge.entries()) {
      const data_ref_id = ids.dataRef(dataRefKey);
      insertMapRow('map_node_knowledge', { node_id: ids.node(key), data_ref_id, mode, query, sort });
    }
  }
}

function insertLinks({ links }: CheckedDefinition, ids: NewIds): void {
  // Both ends are turned into the new node ids, so a link joins nodes of this copy and not those
  // of the business it was packed from.
  for (const { key, fromNodeKey, toNodeKey, label } of links) {
    insertMapRow('map_links', {
      id: randomUUID(),
      from_node_id: ids.node(fromNodeKey),
      to_node_id: ids.node(toNodeKey),
      label,
      kind: 'ref',
      logical_key: key,
    });
  }
}
