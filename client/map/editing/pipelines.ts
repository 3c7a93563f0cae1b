/*
 * Adds, renames and deletes the pipelines of a business, and offers these steps in a menu together
 * with adding a node. Each step opens a dialog that gets its request as `act`; the id of the
 * business or pipeline is bound in it, so the dialog supplies only the texts.
 */
import { Pencil, Plus, Trash2 } from '@lucide/vue';
import type { BusinessEntry, PipelineEntry } from '../../../server/shared/records/map.ts';
import { api } from '../../shared/api/index.ts';
import { openDialog } from '../../shared/dialogs/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import type { MenuEntry } from '../../shared/menu.ts';
import DeleteQuestion from '../dialogs/DeleteQuestion.vue';
import NameDialog from '../dialogs/NameDialog.vue';
import { useMapPanelStore } from '../store/panel.ts';
import { addNode } from './nodes.ts';

export const addPipeline = (business: BusinessEntry) =>
  openDialog(NameDialog, {
    title: t('map.edit.pipeline.new', { business: business.name }),
    hint: t('map.edit.pipeline.about'),
    act: texts => api.createMapPipeline({ businessId: business.id, ...texts }),
  });

export const pipelineMenu = (pipeline: PipelineEntry): MenuEntry[] => [
  { label: t('map.edit.names'), icon: Pencil, run: () => editPipeline(pipeline) },
  { label: t('map.edit.node.add'), icon: Plus, run: () => addNode(pipeline) },
  '-',
  { label: t('map.edit.pipeline.delete'), icon: Trash2, danger: true, run: () => deletePipeline(pipeline) },
];

const editPipeline = ({ id, name, description }: PipelineEntry) =>
  openDialog(NameDialog, {
    title: t('map.edit.pipeline.edit'),
    id,
    name,
    description,
    hint: t('map.edit.pipeline.about'),
    act: texts => api.updateMapPipeline(id, texts),
  });

/**
 * The question names how many nodes the pipeline has, counted from the entry that the menu was
 * built with.
 */
const deletePipeline = ({ id, name, nodes }: PipelineEntry) =>
  openDialog(DeleteQuestion, {
    title: t('map.edit.pipeline.delete'),
    text: t('map.edit.pipeline.deleteText', { name, n: nodes.length }),
    act: async () => {
      await api.deleteMapPipeline(id);
      // Closed whichever node it shows, without comparing ids as for a single node, and only once
      // the pipeline is deleted.
      useMapPanelStore().close();
    },
  });
