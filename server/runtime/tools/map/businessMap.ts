/*
 * Gives a model the tree of businesses, pipelines and nodes to read and to change, with answers in
 * plain text. list_businesses supplies the ids that other tools ask for. The tools that change
 * something check their arguments, mostly by lookups in the models, then act through `map` and put
 * the result into a sentence. The work runs inside attempt, with a label for unexpected errors,
 * while a ToolRefusal carries a message meant for the model as it stands. The helpers at the end
 * read plans and contract sides completely before a change is made.
 */
import { getBusiness, getPipeline, isBusinessName } from '../../../models/map/businesses.ts';
import { getMount, listMounts } from '../../../models/map/mounts.ts';
import { businessOfNode, getNode } from '../../../models/map/nodes.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { MapTree, MountType } from '../../../shared/records/map.ts';
import type { BusinessTable } from '../../../shared/records/tables.ts';
import { isFeatureOn } from '../../../storage/settings/index.ts';
import { attempt, NUMBER, parameters, TEXT, type ToolFamily, ToolRefusal, textOf } from '../definition.ts';
import { isListOf, jsonOf } from '../jsonArguments.ts';
import { wiringErrors } from './answers.ts';
import { describeMissingStates } from './lostStates.ts';
import type { Described } from './types.ts';

type Arguments = Record<string, unknown>;

/**
 * Serves as check and as type at once: find in attach_mount answers one of these or undefined.
 * Documents and libraries are left out on purpose of the refusal there, which points to
 * attach_node_knowledge.
 */
const MOUNT_TYPES: MountType[] = ['app', 'workflow', 'agent', 'hook'];

/** The business map: agents read it, extend it, and put to work what hangs on it. */
export const businessMapTools: ToolFamily = ({ map, tables }) => ({
  list_businesses: {
    description:
      'Show the business twin (业务孪生): businesses (业务) → pipelines (链路) → nodes (环节) with ids, mounts, tables, and links. Use it to find ids.',
    parameters: parameters({}),
    execute: () =>
      attempt('Error listing businesses', () => {
        const tree = map.readTree();
        // The tables are fetched once for the whole tree and not node by node. An empty map is
        // answered with a sentence and not with JSON.
        if (tree.businesses.length > 0) return JSON.stringify(describeTree(tree, map.listTables()), null, 2);
        return 'No businesses in the business twin yet. Use create_business to scaffold one.';
      }),
  },

  create_business: {
    description:
      'Create a business, with its pipelines and nodes in one call. Descriptions say what each is responsible for; nodes follow each other in array order. Names are unique among businesses, and among the pipelines of one.',
    parameters: parameters(
      { name: TEXT },
      {
        description: { ...TEXT, description: 'What this business does and who it serves' },
        color: { ...TEXT, description: 'Hex color, e.g. #5B6AD7' },
        pipelines_json: {
          ...TEXT,
          description: 'JSON array of {name, description?, nodes: [string | {name, description?}]}',
        },
      },
    ),
    execute: args =>
      attempt('Error creating business', () => {
        const name = requireName(args);
        // The name is trimmed by now, so ' Studio ' is compared as 'Studio'.
        if (isBusinessName(name)) throw new ToolRefusal(`已存在同名业务「${name}」`);
        const [description, color] = [textOf(args.description), textOf(args.color)];
        // isAny lets through whatever JSON there is, so that readPlan can refuse a wrong shape in
        // its own words. This has to come before createBusiness: a faulty plan then leaves no
        // business behind.
        const plan = readPlan(jsonOf(args, 'pipelines_json', isAny, ''));
        const { id, pipelines } = map.createBusiness({ name, description, color }, plan);
        // The ids of the new pipelines and nodes follow on lines of their own, which saves a call
        // of list_businesses. Without pipelines the answer ends after the id.
        const built = pipelines.length > 0 ? `\n${JSON.stringify({ pipelines }, null, 2)}` : '';
        return `Business '${name}' created with id: ${id}${built}`;
      }),
  },

  create_node: {
    description: 'Append a node to a pipeline. For a whole chain use create_business.',
    parameters: parameters(
      { pipeline_id: TEXT, name: TEXT },
      { description: { ...TEXT, description: 'What this node does and what counts as done' } },
    ),
    execute: args =>
      attempt('Error creating node', () => {
        const name = requireName(args);
        const pipelineId = textOf(args.pipeline_id);
        // Looked up beforehand so that the model hears where to find pipeline ids.
        if (!getPipeline(pipelineId)) {
          throw new ToolRefusal(
            `pipeline not found: ${pipelineId}. Use list_businesses to find pipeline ids.`,
          );
        }
        const id = map.createNode(pipelineId, { name, description: textOf(args.description) });
        return `Node '${name}' created with id: ${id}`;
      }),
  },

  move_node: {
    description:
      'Move a node to a place in a pipeline. Refused for another business while the node has knowledge policies.',
    parameters: parameters({
      node_id: TEXT,
      pipeline_id: TEXT,
      index: {
        ...NUMBER,
        description: 'Target position, from 0',
      },
    }),
    execute: ({ node_id, pipeline_id, index }) =>
      attempt('Error moving node', () => {
        const [nodeId, pipelineId] = [textOf(node_id), textOf(pipeline_id)];
        // The cast checks nothing; the index goes on as it was given. An unknown node or pipeline
        // makes this throw, and then no answer about a move is built.
        map.reorderNode(nodeId, pipelineId, index as number);
        // Has to follow the move, since describeTablesLeft compares the tables with the business
        // in which the node lies now.
        const left = describeTablesLeft(nodeId, tables.listTables(nodeId));
        return `Node ${nodeId} moved to pipeline ${pipelineId} at index ${index}.${left}`;
      }),
  },

  create_link: {
    description:
      'Link (连线) two nodes of different pipelines. Add set_node_contract to make the handoff real.',
    parameters: parameters(
      { from_node_id: TEXT, to_node_id: TEXT },
      { label: { ...TEXT, description: 'Shown on the edge' } },
    ),
    execute: ({ from_node_id, to_node_id, label }) =>
      attempt('Error creating link', () => {
        const [from, to] = [textOf(from_node_id), textOf(to_node_id)];
        // Ids are compared as text, after textOf. A node can't be linked to itself.
        if (!from || !to || from === to) {
          throw new ToolRefusal('from_node_id and to_node_id must be two different node ids');
        }
        // Both ends are checked before the link is made, so an unknown second node leaves nothing
        // half done.
        for (const id of [from, to]) requireNode(id);
        return `Link created with id: ${map.createLink(from, to, textOf(label))}`;
      }),
  },

  get_node_contract: {
    description: 'Read which tables a node consumes, at which state, and which it produces.',
    parameters: parameters({ node_id: TEXT }),
    execute: ({ node_id }) =>
      attempt('Error reading node contract', () => {
        const nodeId = textOf(node_id);
        // What nodeContext knows passes without a look into getNode. Only where it has nothing
        // does requireNode decide, and its refusal names the tool that lists ids.
        if (!map.nodeContext(nodeId)) requireNode(nodeId);
        return JSON.stringify(map.getContract(nodeId), null, 2);
      }),
  },

  set_node_contract: {
    description:
      'Declare which tables a node consumes (with state: only rows that reach it) and produces. A side that is left out stays. Existing table hooks follow; it does NOT accept or create new cross-node subscriptions.',
    parameters: parameters(
      { node_id: TEXT },
      {
        consumes_json: { ...TEXT, description: 'JSON array of {table_id, state?}' },
        produces_json: { ...TEXT, description: 'JSON array of {table_id}' },
      },
    ),
    execute: args =>
      attempt('Error setting contract', () => {
        // Null counts as left out, just as undefined does. The text '[]' is given, and empties its
        // side.
        const [isConsuming, isProducing] = [args.consumes_json, args.produces_json].map(
          side => side !== undefined && side !== null,
        );
        if (!isConsuming && !isProducing) throw new ToolRefusal('provide consumes_json and/or produces_json');
        const nodeId = requireNode(textOf(args.node_id));
        // The stored contract comes first and the given sides replace theirs. With consumes_json
        // alone, produces and dismissed stay as they were. Both sides are read before setContract
        // is entered, so a bad entry changes nothing.
        const { contract, wiring } = map.setContract(nodeId, {
          ...map.getContract(nodeId),
          ...(isConsuming && { consumes: readSide(args, 'consumes') }),
          ...(isProducing && { produces: readSide(args, 'produces') }),
        });
        const errors = wiring.errors.length > 0 ? `\nWiring errors: ${JSON.stringify(wiring.errors)}` : '';
        // Comes after the contract is set, so it warns and doesn't refuse: for the state 'ready'
        // at a table with new, writing and done, it says that no row will come. Produced tables
        // carry no state, so they need no such look.
        const missing = isConsuming ? describeMissingStates(contract, tables.getTable) : '';
        return `Contract set for node ${nodeId}: ${JSON.stringify(contract)}${errors}${missing}`;
      }),
  },

  attach_mount: {
    description:
      'Mount an app, workflow, agent or hook on a node. Mounting an Agent also subscribes it to the node tables. Documents and libraries are no mounts: use attach_node_knowledge.',
    parameters: parameters(
      { node_id: TEXT, item_type: TEXT, item_id: TEXT },
      { alias: { ...TEXT, description: 'Its name here' } },
    ),
    execute: args =>
      attempt('Error attaching mount', () => {
        const nodeId = requireNode(textOf(args.node_id));
        // Must match exactly: 'Agent' is not found and gets the refusal.
        const itemType = MOUNT_TYPES.find(type => type === args.item_type);
        if (!itemType) {
          throw new ToolRefusal(
            'item_type must be app, workflow, agent, or hook. For KB documents or libraries, use attach_node_knowledge instead.',
          );
        }
        // Trimmed before the comparison below, or 'writer ' would pass as something other than the
        // 'writer' that is already mounted.
        const itemId = textOf(args.item_id).trim();
        if (!itemId) throw new ToolRefusal('item_id required.');
        // Node, type and id together make a duplicate. Another alias doesn't help, but the same
        // item may hang on other nodes.
        if (listMounts(nodeId, itemType).some(mount => mount.item_id === itemId)) {
          throw new ToolRefusal('该条目已挂载到这个环节');
        }
        // The mount stays even if agents can't be woken; those errors only add a line to the
        // answer.
        const { id, wiring } = map.attachMount({ nodeId, itemType, itemId, alias: textOf(args.alias) });
        return `Mount created with id: ${id}${wiringErrors(wiring)}`;
      }),
  },

  detach_mount: {
    description: 'Unmount by mount id; an agent is no longer woken for the node.',
    parameters: parameters({ mount_id: TEXT }),
    execute: ({ mount_id }) =>
      attempt('Error detaching mount', () => {
        const id = textOf(mount_id);
        // Without this look an unknown id could be answered as removed.
        if (!getMount(id)) throw new ToolRefusal(`Mount ${id} not found.`);
        map.detachMount(id);
        return `Mount ${id} removed.`;
      }),
  },
});

businessMapTools.isOfUse = () => isFeatureOn('businessMap');
// True for a turn that runs at a node. Such a run is offered list_businesses even when its own
// tools name only kb_read.
businessMapTools.isNeeded = ({ nodeId }) => Boolean(nodeId);

/**
 * jsonOf wants a type guard; this one turns nothing away and leaves the judgement to the caller.
 */
const isAny = (_value: unknown): _value is unknown => true;

/**
 * Answers the trimmed name, so callers must use the result and not args.name. A name of spaces
 * alone is refused.
 */
function requireName({ name }: Arguments): string {
  const text = textOf(name).trim();
  if (!text) throw new ToolRefusal('name required');
  return text;
}

/** Answers the id. */
export function requireNode(id: string): string {
  // Hands the id back unchanged, so that a check fits into the expression that needs the id.
  if (getNode(id)) return id;
  throw new ToolRefusal(`node not found: ${id}. Use list_businesses to find node ids.`);
}

/** A further line on the tables of a node that belong to the business from which it has moved. */
function describeTablesLeft(nodeId: string, tables: BusinessTable[]): string {
  // A node from Shop that now lies in Bank has tables with the id of Shop, and these are named.
  // Once it is back in Shop the ids match, and the answer is an empty text.
  const left = tables.filter(table => table.business_id !== businessOfNode(nodeId));
  const names = left.map(({ id, name, business_id: businessId }) => {
    const business = getBusiness(businessId ?? '')?.name;
    return `《${name}》 (${id}) in 「${business}」 (${businessId})`;
  });
  return names.length > 0 ? `\nIts tables stay in their business: ${names.join(', ')}.` : '';
}

function describeTree({ businesses, links }: MapTree, allTables: BusinessTable[]) {
  // Grouped once, so each node finds its tables directly. A node without tables has no entry,
  // hence the empty list below; a table whose node isn't in the tree doesn't show up.
  const tables = Map.groupBy(allTables, table => table.node_id);
  // Picks the fields one by one, so further columns of a record don't reach the model. An empty
  // description is left out, as an empty alias is below.
  const named = ({ id, name, description }: Described & { id: string }) => ({
    id,
    name,
    ...(description && { description }),
  });
  return {
    businesses: businesses.map(business => ({
      ...named(business),
      pipelines: business.pipelines.map(pipeline => ({
        ...named(pipeline),
        nodes: pipeline.nodes.map(node => ({
          ...named(node),
          mounts: node.mounts.map(({ id, item_type, item_id, alias }) => ({
            id,
            item_type,
            item_id,
            ...(alias && { alias }),
          })),
          tables: (tables.get(node.id) ?? []).map(({ id, name, row_count }) => ({ id, name, row_count })),
        })),
      })),
    })),
    links: links.map(link => ({
      id: link.id,
      from: link.from_node_id,
      to: link.to_node_id,
      label: link.label,
    })),
  };
}

/** The pipelines that an agent plans; all of the plan is checked before anything of it is made. */
function readPlan(given: unknown): (Described & { nodes: Described[] })[] {
  // Nothing given means a business without pipelines. Anything else that is no array, a single
  // pipeline object too, is refused.
  if (given === undefined) return [];
  if (!Array.isArray(given)) throw new ToolRefusal('pipelines_json must be a JSON array');
  // Holds the trimmed names of this plan, so 'P' and 'P ' are found to be the same.
  const names = new Set<string>();
  return given.map(pipeline => {
    // Null stands for an entry that is no record or whose name is no text. It ends in the same
    // refusal as an empty name.
    const described = isRecord(pipeline) ? describe(pipeline) : null;
    if (!described?.name) throw new ToolRefusal('every pipeline needs a name');
    if (names.has(described.name)) throw new ToolRefusal(`duplicate pipeline name 「${described.name}」`);
    names.add(described.name);
    // Missing or null nodes make an empty pipeline; a text or an object in their place is refused.
    const nodes = (pipeline as Arguments).nodes ?? [];
    if (!Array.isArray(nodes)) throw new ToolRefusal('pipeline nodes must be an array of names');
    // Blank nodes are dropped where a blank pipeline is refused: 'Topics', ' ' and a record named
    // 'Shots' give two nodes. Only name and description are taken over from the pipeline.
    return { ...described, nodes: nodes.map(readNode).filter(({ name }) => name) };
  });
}

function readNode(node: unknown): Described {
  if (typeof node === 'string') return { name: node.trim() };
  // A record without a name passes with an empty one, and readPlan then filters it out. The number
  // 5, or a record whose name is a number, is refused.
  const described = isRecord(node) ? describe(node) : null;
  if (!described) throw new ToolRefusal('pipeline nodes must be an array of names');
  return described;
}

/**
 * The default covers only a missing name. A null name is no text and answers null.
 */
function describe({ name = '', description }: Arguments): Described | null {
  return typeof name === 'string' ? { name: name.trim(), description: textOf(description) } : null;
}

function readSide(args: Arguments, side: 'consumes' | 'produces'): { tableId: string; state?: unknown }[] {
  // The guard lets only a list of records through, so each entry can be taken apart in the next
  // step.
  const entries = jsonOf(args, `${side}_json`, isListOf(isRecord), 'a JSON array') ?? [];
  // Both spellings are taken, and tableId wins if both are there. An entry {table_id: 'x', state:
  // 'done'} becomes {tableId: 'x', state: 'done'} for consumes, and {tableId: 'x'} for produces.
  return entries.map(({ table_id, tableId = table_id, state }) => {
    // A plain Error and no refusal, so the label "Error setting contract" comes in front of it.
    if (!tableId) throw new Error(`${side} entry requires table_id`);
    return { tableId: textOf(tableId), ...(side === 'consumes' && { state }) };
  });
}
