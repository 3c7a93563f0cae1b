/*
 * Lets the user link a node to another one on the map. The targets are worked out from all places
 * in the map store, and the dialog opens only when there are some.
 */
import { api } from '../../shared/api/index.ts';
import { openDialog } from '../../shared/dialogs/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import type { NodePlace } from '../../shared/names/businessNodes.ts';
import { useToast } from '../../shared/toast.ts';
import LinkDialog from '../dialogs/LinkDialog.vue';
import { useMapStore } from '../store/map.ts';

export async function addLink(place: NodePlace): Promise<void> {
  const targets = linkTargets(place, [...useMapStore().places.values()]);
  if (targets.length === 0) return useToast().toast.error(t('map.edit.link.none'));
  await openDialog(LinkDialog, {
    title: t('map.edit.link.title', { node: place.node.name }),
    targets: targets.map(({ node, pipeline, business }) => ({
      value: node.id,
      label: [business.name, pipeline.name, node.name].join(' · '),
    })),
    act: (toNodeId, label) => api.createMapLink({ fromNodeId: place.node.id, toNodeId, label }),
  });
}

/** Neighbours in a pipeline are joined without a link, and what a team has, only its author links. */
export function linkTargets({ node, pipeline }: NodePlace, places: NodePlace[]): NodePlace[] {
  const at = pipeline.nodes.findIndex(({ id }) => id === node.id);
  // The slice holds the node and its neighbour on either side. For the first node, at 0, it is
  // slice(0, 2); without Math.max it would be slice(-1, 2), which counts from the end and, among
  // four nodes, is empty, so that the node could be linked to itself.
  const near = new Set(pipeline.nodes.slice(Math.max(0, at - 1), at + 2).map(({ id }) => id));
  return places.filter(other => !near.has(other.node.id) && !other.node.teamTwinId);
}
