/*
 * Derives from its inputs all that the layers show: assets, references, edges, node faces, and the
 * selection with its related items and summary. Each computed reads from the inputs object itself,
 * so that must be reactive and must not be taken apart beforehand. The one state held here is what
 * was pressed; it overrides the node open beside the layers. From the selection follow the related
 * items, and from both the summary.
 */
import { computed, ref, watch } from 'vue';
import type {
  BusinessEntry,
  KnowledgePolicy,
  MapDataRef,
  NodeChip,
  NodeOverview,
} from '../../../server/shared/records/map.ts';
import { translate as t } from '../../shared/i18n.ts';
import { businessNodes } from '../../shared/names/businessNodes.ts';
import type { RefNames } from '../useRefNames.ts';
import { collectLayerAssets, displayName, type ListedItem } from './assets.ts';
import { deliveryEdges, type FlowMap } from './delivery.ts';
import type { LayerTable } from './layerTables.ts';
import { nodeFace } from './nodeFace.ts';
import { describeRef } from './references.ts';
import { type LayerSelection, relatedItems } from './relations.ts';

/** Lists are null until they have been read: what they lack isn't missing then. */
export interface LayerInputs {
  business: BusinessEntry | null;
  jobs: ListedItem[] | null;
  apps: ListedItem[] | null;
  agents: ListedItem[] | null;
  hooks: ListedItem[] | null;
  tables: LayerTable[] | null;
  refs: MapDataRef[] | null;
  policies: KnowledgePolicy[];
  refNames: RefNames;
  refNameErrors: Partial<Record<MapDataRef['kind'], boolean>>;
  overview: Record<string, NodeOverview>;
  contractStatus: Record<string, NodeChip>;
  flowMap: FlowMap | null;
  /**
   * Empty when no node is open; then nothing is selected until something is pressed.
   */
  selectedNodeId: string;
}

/** What the layers of a business show, and what belongs to the selection in each of them. */
export function useLayers(inputs: LayerInputs) {
  const lookups = computed(() => ({
    app: inputs.apps,
    workflow: inputs.jobs,
    agent: inputs.agents,
    hook: inputs.hooks,
  }));
  const nodes = computed(() => businessNodes(inputs.business).map(({ node }) => node));
  const assets = computed(() => collectLayerAssets(inputs.business, lookups.value));
  // Undefined while the references haven't been read, as opposed to an empty list when there are
  // none.
  const refs = computed(() => inputs.refs?.map(one => describeRef(one, inputs)));
  // Keyed by the node an edge leads to; of several edges to the same node the last one stays.
  const edges = computed(
    () => new Map(deliveryEdges(inputs.business, inputs.flowMap).map(edge => [edge.to, edge])),
  );
  const faces = computed(() => {
    const context = {
      overview: inputs.overview,
      contractStatus: inputs.contractStatus,
      tables: inputs.tables,
      policies: inputs.policies,
      assets: new Map(assets.value.map(asset => [asset.key, asset])),
      lookups: lookups.value,
    };
    return new Map(nodes.value.map(node => [node.id, nodeFace(node, context)]));
  });

  /** What was pressed here last; else the node that is open beside the layers is selected. */
  const pressed = ref<LayerSelection | null>(null);
  const clear = () => {
    pressed.value = null;
  };
  // Opening another node, or closing the open one, drops the press, so that the selection follows
  // the open node again.
  watch(() => inputs.selectedNodeId, clear);
  // The keys are the types of a selection, so that the list to search can be picked by the type of
  // what was pressed.
  const listed = computed(() => ({
    node: nodes.value.map(({ id }) => id),
    asset: assets.value.map(({ key }) => key),
    table: inputs.tables?.map(({ id }) => id),
    ref: inputs.refs?.map(({ id }) => id),
  }));
  watch(listed, lists => {
    // Only false clears. A list that hasn't been read gives undefined, so a pressed table stays
    // selected while the tables are null and goes once a list without it arrives.
    if (pressed.value && lists[pressed.value.type]?.includes(pressed.value.id) === false) clear();
  });

  const selection = computed<LayerSelection | null>(
    () => pressed.value ?? (inputs.selectedNodeId ? { type: 'node', id: inputs.selectedNodeId } : null),
  );
  // While the tables are null, a node is linked just to those that its contract names.
  const related = computed(() =>
    relatedItems(selection.value, {
      business: inputs.business,
      tables: inputs.tables ?? [],
      policies: inputs.policies,
      assets: assets.value,
    }),
  );

  const summary = computed(() => {
    if (!selection.value) {
      // An asset counts once for each entry in its nodeIds: two assets with 3 and 1 of them make 4
      // usages.
      const usages = assets.value.reduce((sum, { nodeIds }) => sum + nodeIds.length, 0);
      return t('table.executionSummary', { assets: assets.value.length, usages });
    }
    const of = related.value;
    // The set of the selection's own kind holds the selection itself and is left out: a node with
    // 2 assets, 1 table and no reference counts 3.
    const count =
      selection.value.type === 'node' ? of.assets.size + of.tables.size + of.refs.size : of.nodes.size;
    return t('table.selectionSummary', { name: nameOf(selection.value), count });
  });

  function nameOf({ type, id }: LayerSelection): string {
    if (type === 'node') return nodes.value.find(node => node.id === id)?.name ?? '';
    if (type === 'table')
      return inputs.tables?.find(table => table.id === id)?.name ?? t('table.unknownTable');
    if (type === 'ref') return refs.value?.find(one => one.ref.id === id)?.name ?? '';
    // Only assets are left here, and their id is the key, not the id of the item behind it.
    const asset = assets.value.find(({ key }) => key === id);
    return asset ? displayName(asset) : '';
  }

  return {
    assets,
    refs,
    edges,
    faces,
    related,
    selection,
    summary,
    select: (type: LayerSelection['type'], id: string) => {
      // Pressing the same thing again doesn't release it; another press, a change of the open node
      // or its loss from the lists does.
      pressed.value = { type, id };
    },
    isSelected: (type: LayerSelection['type'], id: string) =>
      selection.value?.type === type && selection.value.id === id,
  };
}
