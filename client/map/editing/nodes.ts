/*
 * Adds, edits, moves and deletes the nodes of a pipeline. The menu of a node is built from its
 * place, which also tells the business whose other pipelines it can move to. Requests go out from
 * a dialog's `act`, or after a pick when a node is moved. Moving and deleting end by closing the
 * panel, if it still shows that node.
 */
import { ArrowRightLeft, Link, Pencil, Trash2 } from '@lucide/vue';
import type { NodeEntry, PipelineEntry } from '../../../server/shared/records/map.ts';
import { api } from '../../shared/api/index.ts';
import { openDialog } from '../../shared/dialogs/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import type { MenuEntry } from '../../shared/menu.ts';
import type { NodePlace } from '../../shared/names/businessNodes.ts';
import { businessColour } from '../colours.ts';
import DeleteQuestion from '../dialogs/DeleteQuestion.vue';
import NameDialog from '../dialogs/NameDialog.vue';
import { pick } from '../dialogs/pick.ts';
import { useMapPanelStore } from '../store/panel.ts';
import { addLink } from './links.ts';

export const addNode = (pipeline: PipelineEntry) =>
  openDialog(NameDialog, {
    title: t('map.edit.node.new', { pipeline: pipeline.name }),
    hint: t('map.edit.node.about'),
    act: texts => api.createMapNode({ pipelineId: pipeline.id, ...texts }),
  });

export function nodeMenu(place: NodePlace): MenuEntry[] {
  // A node moves only within its business; where that has a single pipeline, the list is empty and
  // the menu leaves the entry out.
  const others = place.business.pipelines.filter(({ id }) => id !== place.pipeline.id);
  const move = { label: t('map.edit.node.move'), icon: ArrowRightLeft, run: () => moveNode(place, others) };
  return [
    { label: t('map.edit.node.edit'), icon: Pencil, run: () => editNode(place.node) },
    { label: t('map.edit.link.add'), icon: Link, run: () => addLink(place) },
    ...(others.length > 0 ? [move] : []),
    '-',
    { label: t('map.edit.node.delete'), icon: Trash2, danger: true, run: () => deleteNode(place.node) },
  ];
}

export const editNode = ({ id, name, description }: NodeEntry) =>
  openDialog(NameDialog, {
    title: t('map.edit.node.editTitle'),
    id,
    name,
    description,
    hint: t('map.edit.node.about'),
    act: texts => api.updateMapNode(id, texts),
  });

async function moveNode({ node, business }: NodePlace, pipelines: PipelineEntry[]): Promise<void> {
  // All targets lie in one business and so share its colour; where it has none that may be used,
  // `pick` puts in the accent colour.
  const targets = pipelines.map(({ id, name, nodes }) => ({
    id,
    name,
    description: t('map.edit.node.size', { n: nodes.length }),
    color: businessColour(business.color),
  }));
  const target = await pick(t('map.edit.node.moveTitle', { node: node.name }), targets);
  // Nothing is picked when the dialog is given up, and the node stays where it is.
  if (!target) return;
  await api.moveMapNode(node.id, target.id);
  // Reached only when the move has succeeded; a refused one throws before and leaves the panel
  // open.
  closePanelOf(node.id);
}

/** Another one may have been opened meanwhile. */
function closePanelOf(id: string): void {
  // Looked up after the request, so that the comparison is with the node selected now.
  const panel = useMapPanelStore();
  if (panel.selectedNodeId === id) panel.close();
}

const deleteNode = ({ id, name }: NodeEntry) =>
  openDialog(DeleteQuestion, {
    title: t('map.edit.node.delete'),
    text: t('map.edit.node.deleteText', { name }),
    act: async () => {
      // The order matters: when deleting fails, the error goes to the dialog and the panel stays
      // open.
      await api.deleteMapNode(id);
      closePanelOf(id);
    },
  });
