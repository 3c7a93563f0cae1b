/*
 * Turns the rows of a business and its metadata into a ShellDefinition that names things by key
 * instead of by database id. Maps from id to key are built first and handed to a helper for each
 * kind of row, which looks up whatever the row points to. A reference that isn't found is treated
 * by its kind: some throw a Refusal, some are dropped because their target was deleted, and links
 * become external dependencies. Nothing is written here.
 */
import { readMountConfig } from '../../../../models/map/mounts.ts';
import { getTable } from '../../../../models/mapTables/tables.ts';
import type { MapMount, MapNode, TableMapping } from '../../../../shared/records/map.ts';
import type { BusinessTable, TableField } from '../../../../shared/records/tables.ts';
import type {
  ShellCapability,
  ShellDefinition,
  ShellNode,
  ShellTable,
} from '../../../../shared/records/twinShell.ts';
import { Refusal } from '../../../../shared/refusal.ts';
import { readContract } from '../../../../shared/rules/tables/nodeContract.ts';
import type { PackageMetadata } from '../metadata.ts';
import type { BusinessContent } from './content.ts';
import { nameOfDataRef, nameOfMount } from './names.ts';

interface Keyed {
  id: string;
  logical_key?: string | null;
}

/** What came in a package keeps its key; what was made here is known by its id. */
export const keyOf = (row: Keyed): string => row.logical_key || row.id;

/**
 * Maps the id of each row to its key, so a reference by id can be rewritten with one lookup.
 */
const keysOf = (rows: Keyed[]) => new Map(rows.map(row => [row.id, keyOf(row)]));

/** `name` is what names something of another business. */
const outside = (name: string, message: string) =>
  new Refusal(400, message, { code: 'SHELL_DEPENDENCY_MISSING', details: { name } });

/** The structure of a business in which everything is named by keys. What points out of the business is refused. */
export function defineBusiness(content: BusinessContent, metadata: PackageMetadata): ShellDefinition {
  const { business, pipelines, tables, dataRefs, mounts } = content;
  const { permissions, minimumClientVersion, verification, views, migrations, guide } = metadata;
  // These maps hold just the rows read for this business. An id that is missing from them points
  // elsewhere or to something deleted, and the helpers below rest on that.
  const keys = { nodes: keysOf(content.nodes), tables: keysOf(tables), dataRefs: keysOf(dataRefs) };
  return {
    businesses: [
      {
        key: keyOf(business),
        name: business.name,
        description: business.description,
        color: business.color,
        pipelines: pipelines.map(pipeline => ({
          key: keyOf(pipeline),
          name: pipeline.name,
          description: pipeline.description,
          nodes: pipeline.nodes.map(node => defineNode(node, content, keys)),
        })),
      },
    ],
    tables: tables.map(table => defineTable(table, keyOf(business), keys)),
    dataRefs: dataRefs.map(ref => ({ key: keyOf(ref), kind: ref.kind, name: nameOfDataRef(ref) })),
    capabilities: mounts.map(mount => defineCapability(mount, tables, keys)),
    ...defineLinks(content, keys),
    permissions,
    ...(minimumClientVersion && { minimumClientVersion }),
    verification,
    ...(views && { views }),
    ...(migrations && { migrations }),
    ...(guide && { guide }),
  };
}

/**
 * Each map leads from the database id to the key used in the package.
 */
type Keys = Record<'nodes' | 'tables' | 'dataRefs', Map<string, string>>;

/**
 * Rewrites the contract and the knowledge policies of a node by key. An unknown table in consumes
 * or produces, or an unknown data ref, stops the whole export with an error that names the node.
 */
function defineNode(node: MapNode, { policies }: BusinessContent, keys: Keys): ShellNode {
  const { consumes, produces, dismissed } = readContract(node);
  // Swaps tableId for tableKey and keeps the rest of the entry: { tableId: 't1', state: 'done' }
  // becomes { tableKey: 'orders', state: 'done' } if the table t1 has the key orders.
  const withKey = <Entry extends { tableId: string }>({ tableId, ...entry }: Entry) => {
    const tableKey = keys.tables.get(tableId);
    if (!tableKey) throw outside(node.name, `环节「${node.name}」引用了导出范围外的表`);
    return { tableKey, ...entry };
  };
  // The policies were read for the whole business, so those of this node are picked out here.
  const knowledge = policies.filter(({ nodeId }) => nodeId === node.id);
  return {
    key: keyOf(node),
    name: node.name,
    description: node.description,
    executionMode: node.execution_mode,
    contract: {
      consumes: consumes.map(withKey),
      produces: produces.map(withKey),
      // A suggestion that nobody wants to see again may name a table that has gone.
      dismissed: dismissed.filter(({ tableId }) => keys.tables.has(tableId)).map(withKey),
    },
    knowledge: knowledge.map(({ dataRefId, mode, query }) => {
      const dataRefKey = keys.dataRefs.get(dataRefId);
      if (!dataRefKey) throw outside(node.name, '环节知识策略引用了导出范围外的数据引用');
      return { dataRefKey, mode, query };
    }),
  };
}

function defineTable(table: BusinessTable, businessKey: string, keys: Keys): ShellTable {
  // A table whose node isn't among those exported gets no nodeKey property at all, rather than an
  // undefined one.
  const nodeKey = keys.nodes.get(table.node_id);
  return {
    key: keyOf(table),
    businessKey,
    name: table.name,
    icon: table.icon,
    ...(nodeKey && { nodeKey }),
    fields: table.fields.map(field => {
      // Null and undefined mean different things here. A field without a reference gets null and
      // is exported so; a reference that the map doesn't know gives undefined and is refused on
      // the next line.
      const refTableKey = field.ref_table_id ? keys.tables.get(field.ref_table_id) : null;
      if (refTableKey === undefined) throw outside(table.name, `表「${table.name}」的关联字段指向导出范围外`);
      const { name, type, options, required } = field;
      return { key: keyOf(field), name, type: type || 'text', options, refTableKey, required };
    }),
  };
}

/**
 * Describes a mount, with the field mappings of its tables if there are any left. The node key is
 * asserted to exist because the mounts were read by the ids of the very nodes in the map.
 */
function defineCapability(mount: MapMount, tables: BusinessTable[], keys: Keys): ShellCapability {
  const name = nameOfMount(mount);
  // Each configured table ends in one of three ways: a table of this business is kept under its
  // key, one that exists elsewhere is refused, and one that no longer exists is skipped.
  const mappings = Object.entries(readMountConfig(mount).tables ?? {}).flatMap(([tableId, mapping]) => {
    const table = tables.find(({ id }) => id === tableId);
    if (table) return [[keyOf(table), nameFields(mapping, table.fields)] as const];
    // A table that has gone is worked on no more; one of another business would be missing.
    if (getTable(tableId)) throw outside(name, `挂载「${name}」引用了导出范围外的表`);
    // An empty list makes flatMap leave out the entry, so the deleted table doesn't appear in the
    // config.
    return [];
  });
  // A mapping can lose all its fields in nameFields. Such a table is dropped, and if none remains
  // the capability has no config property.
  const used = mappings.filter(([, { inputMapping, outputMapping }]) =>
    [inputMapping, outputMapping].some(names => Object.keys(names).length > 0),
  );
  return {
    key: keyOf(mount),
    kind: mount.item_type,
    name,
    nodeKey: keys.nodes.get(mount.node_id)!,
    ...(used.length > 0 && { config: { tables: Object.fromEntries(used) } }),
  };
}

/** The mapping with the keys of fields in place of their ids; those of fields that have gone are left out. */
function nameFields({ inputMapping, outputMapping }: TableMapping, fields: TableField[]): TableMapping {
  // Built from the fields the table has now, so the id of a deleted field finds no key.
  const keys = keysOf(fields);
  // The field id is the value on this side. With { note: 'f1', state: 'f2' } and f2 deleted, only
  // note stays, now pointing to the key of f1.
  const inputs = Object.entries(inputMapping ?? {}).flatMap(([input, id]) => {
    const key = keys.get(id);
    return key ? [[input, key]] : [];
  });
  // Here the field id is the property name and the output is the value, so it is the name that
  // gets replaced.
  const outputs = Object.entries(outputMapping ?? {}).flatMap(([id, output]) => {
    const key = keys.get(id);
    return key ? [[key, output]] : [];
  });
  // Both objects are present even when empty, which lets the caller count their keys without a
  // check.
  return { inputMapping: Object.fromEntries(inputs), outputMapping: Object.fromEntries(outputs) };
}

/** A link that leaves the business stays behind; the package only says that there was one. */
function defineLinks({ links }: BusinessContent, { nodes }: Keys) {
  // An end that lies in another business has no entry in the map, so its key stays undefined. Both
  // lists below decide by these two values.
  const ends = links.map(link => ({
    link,
    fromNodeKey: nodes.get(link.from_node_id),
    toNodeKey: nodes.get(link.to_node_id),
  }));
  // The two lists test the same condition with opposite results, so a link lands in exactly one of
  // them. Its direction follows from the end that is known: a known start means outgoing,
  // otherwise it is incoming.
  return {
    links: ends.flatMap(({ link, fromNodeKey, toNodeKey }) =>
      fromNodeKey && toNodeKey ? [{ key: keyOf(link), fromNodeKey, toNodeKey, label: link.label }] : [],
    ),
    externalDependencies: ends.flatMap(({ link, fromNodeKey, toNodeKey }) =>
      fromNodeKey && toNodeKey
        ? []
        : [
            {
              kind: 'business_link',
              key: keyOf(link),
              required: false,
              name: link.label || '跨业务连线',
              direction: fromNodeKey ? 'outgoing' : 'incoming',
            },
          ],
    ),
  };
}
