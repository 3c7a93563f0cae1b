import { listHooks } from '../../../models/hooks.ts';
import { listTree } from '../../../models/map/tree.ts';
import { countStates } from '../../../models/mapTables/counts.ts';
import { listTables } from '../../../models/mapTables/tables.ts';
import type { NodeContract, WiringEntry } from '../../../shared/records/map.ts';
import type { BusinessTable } from '../../../shared/records/tables.ts';
import { readContract } from '../../../shared/rules/tables/nodeContract.ts';
import { stateField } from '../../../shared/rules/tables/tableStates.ts';
import { agentIds } from '../../../storage/personas/index.ts';
import { describeHooks } from '../wiring/index.ts';

export type Facts = ReturnType<typeof readFacts>;

/**
 * The user's own map with its tables, for everything that one answer says about it: an open map asks again at every
 * change, so nothing is read or counted twice.
 */
export function readFacts() {
  const { businesses, links } = listTree();
  const lines = businesses.flatMap(business => business.pipelines.map(pipeline => pipeline.nodes));
  const nodes = new Map(lines.flat().map(node => [node.id, node]));
  const tables = new Map(listTables().map(table => [table.id, table]));
  const tablesByNode = Map.groupBy(tables.values(), table => table.node_id);
  const hooksByOrigin = Map.groupBy(listHooks().reverse(), hook => hook.origin);
  const linked = links.map(link => ({ from: link.from_node_id, to: link.to_node_id }));
  const adjacent = lines.flatMap(line =>
    line.slice(1).map((node, i) => ({ from: line[i]!.id, to: node.id })),
  );
  const agents = new Set(agentIds());
  const upstream = Map.groupBy([...adjacent, ...linked], way => way.to);

  /** The agents at a node; one who was deleted is on duty nowhere. */
  const dutyOf = (nodeId: string): string[] =>
    (nodes.get(nodeId)?.mounts ?? []).flatMap(({ item_type: type, item_id: id }) =>
      type === 'agent' && agents.has(id) ? id : [],
    );

  return {
    nodes,
    /** Between which nodes work goes: by links, then along the pipelines. */
    ways: [...linked, ...adjacent],
    upstreamOf: (nodeId: string): string[] => [
      ...new Set((upstream.get(nodeId) ?? []).map(({ from }) => from)),
    ],
    table: (id: string): BusinessTable | undefined => tables.get(id),
    tablesOf: (nodeId: string): BusinessTable[] => tablesByNode.get(nodeId) ?? [],
    contractOf: once((nodeId: string) => readContract(nodes.get(nodeId))),
    /** How many rows are in each state of a field. */
    countStates: once(countStates),
    wiringOf(nodeId: string): WiringEntry[] {
      const hooks = ['auto', 'suggested'].flatMap(kind => hooksByOrigin.get(`${kind}:${nodeId}`) ?? []);
      return describeHooks(dutyOf(nodeId), hooks, id => tables.get(id)?.name);
    },
    dutyOf,
  };
}

/** Looks a thing up only the first time that it is asked for. */
function once<Value>(look: (key: string) => Value): (key: string) => Value {
  const known = new Map<string, Value>();
  return key => {
    if (!known.has(key)) known.set(key, look(key));
    return known.get(key)!;
  };
}

/** The state in which rows of a table go to a node: that of its contract, else the end of their way. */
export function handOffState(table: BusinessTable, entry?: NodeContract['consumes'][number]): string | null {
  return entry?.state ?? stateField(table)?.options?.find(({ terminal }) => terminal)?.value ?? null;
}
