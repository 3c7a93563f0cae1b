/*
 * Works out what the card of one node shows, from the node itself and from lists that have been
 * read for the whole business. The main function joins the mounts with their assets, counts the
 * policies and leaves the status line and the table names to two helpers. Nothing is fetched or
 * stored here, and lists that haven't arrived yet lead to placeholders or defaults.
 */
import type {
  Coverage,
  KnowledgePolicy,
  MountType,
  NodeChip,
  NodeEntry,
  NodeOverview,
} from '../../../server/shared/records/map.ts';
import type { BusinessTable } from '../../../server/shared/records/tables.ts';
import { readContract } from '../../../server/shared/rules/tables/nodeContract.ts';
import { translate as t } from '../../shared/i18n.ts';
import { joinList, withAside } from '../../shared/text.ts';
import { isBindable } from '../team/capabilities.ts';
import { displayName, findMountedItem, keyOfMount, type LayerAsset, type Lookups } from './assets.ts';
import { policyCounts } from './policyCounts.ts';

/** What the card of a node says besides its name. */
export interface NodeFace {
  status: NodeOverview['status'];
  statusText: string;
  stepTitle?: string;
  /** Tables with the states that rows are taken at; empty for none. */
  inputs: string;
  outputs: string;
  mounts: { id: string; type: MountType; itemId: string; name: string; missing: boolean; busy: boolean }[];
  knowledge: ReturnType<typeof policyCounts>;
  pending: number;
  active: number;
  /** Said where nobody and nothing works, though somebody should. */
  emptyText: string;
}

export interface FaceContext {
  overview: Record<string, NodeOverview>;
  contractStatus: Record<string, NodeChip>;
  /** Null until they have been read. */
  tables: Pick<BusinessTable, 'id' | 'name' | 'node_id'>[] | null;
  policies: Pick<KnowledgePolicy, 'nodeId' | 'mode'>[];
  /** By key. */
  assets: Map<string, LayerAsset>;
  lookups: Lookups;
}

/**
 * The assets must have been collected from a business that includes this node: a mount without an
 * asset under its key would make displayName throw.
 */
export function nodeFace(node: NodeEntry, context: FaceContext): NodeFace {
  const entry = context.overview[node.id];
  const { pending = 0, active = 0, coverage } = context.contractStatus[node.id] ?? {};
  const mounts = node.mounts.map(mount => {
    const asset = context.assets.get(keyOfMount(mount))!;
    const isAgent = mount.item_type === 'agent';
    return {
      id: mount.id,
      type: mount.item_type,
      itemId: mount.item_id,
      name: displayName(asset),
      missing: asset.missing,
      busy: isAgent && findMountedItem('agent', mount.item_id, context.lookups)?.status === 'busy',
    };
  });
  // A manual node isn't called empty, since a person does its work, nor is one that has pending or
  // active rows.
  const isEmpty = node.mounts.length === 0 && node.execution_mode !== 'manual' && !pending && !active;
  // One missing asset outweighs the coverage, but only in the text; the status itself stays as the
  // overview has it.
  return {
    status: entry?.status ?? 'idle',
    statusText: nodeStatusText(entry, mounts.some(({ missing }) => missing) ? 'broken' : coverage),
    stepTitle: entry?.currentStepTitle,
    ...tableNames(node, context.tables),
    mounts,
    knowledge: policyCounts(context.policies, ({ nodeId }) => nodeId === node.id),
    pending,
    active,
    emptyText: isEmpty
      ? t(node.capabilities?.some(isBindable) ? 'table.nodeUnbound' : 'table.nodeEmpty')
      : '',
  };
}

function nodeStatusText(entry?: NodeOverview, coverage?: Coverage | 'broken'): string {
  const { status = 'idle', when, currentStep, totalSteps } = entry ?? {};
  // Problems and coverage are only told of an idle node; one that is running says so even if an
  // asset is missing.
  if (status === 'idle' && coverage === 'broken') return t('table.assetMissing');
  if (status === 'idle' && coverage) return t(`table.coverage.${coverage}`);
  // That of any other state only says the state, in the language of the backend.
  if (status === 'scheduled' && when) return when;
  const text = t(`table.nodeStatus.${status}`);
  // Step 2 of 5 gives “Running · 2/5” in English; if either number is missing or 0, only the state
  // is shown.
  return status === 'running' && currentStep && totalSteps ? `${text} · ${currentStep}/${totalSteps}` : text;
}

function tableNames(node: NodeEntry, tables: FaceContext['tables']): { inputs: string; outputs: string } {
  const { consumes, produces } = readContract(node);
  // Until the tables have been read, a name that can't be found is still open, so it isn't called
  // unknown yet.
  const unknown = tables ? t('table.unknownTable') : '…';
  const nameOf = (id: string) => tables?.find(table => table.id === id)?.name ?? unknown;
  // Tables made at this node count as outputs even if its contract doesn't name them. With a made
  // here and a and b produced, the set leaves a, b; it goes by name, so two tables of the same
  // name become one.
  const own = (tables ?? []).filter(table => table.node_id === node.id).map(({ name }) => name);
  return {
    inputs: joinList(
      consumes.map(({ tableId, state }) => (state ? withAside(nameOf(tableId), state) : nameOf(tableId))),
    ),
    outputs: joinList([...new Set([...own, ...produces.map(({ tableId }) => nameOf(tableId))])]),
  };
}
