import type { BusinessEntry } from '../../../server/shared/records/map.ts';
import { openDialog } from '../../shared/dialogs/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { businessNodes } from '../../shared/names/businessNodes.ts';
import { businessColour } from '../colours.ts';
import NewTableDialog from '../dialogs/NewTableDialog.vue';
import { pick } from '../dialogs/pick.ts';

/** Answers the id of the table that the user has made; nothing when there is none. */
export const newTable = (nodeId: string): Promise<string | undefined> =>
  openDialog(NewTableDialog, { nodeId });

/** Lets the user choose the node that a new table belongs to first. */
export async function addTable(business: BusinessEntry): Promise<void> {
  const nodes = businessNodes(business).map(({ node: { id, name }, pipeline }) => ({
    id,
    name,
    description: t('map.edit.table.producer', { pipeline: pipeline.name }),
    color: businessColour(business.color),
  }));
  const node = await pick(t('map.edit.table.home'), nodes, t('map.edit.table.noNode'));
  if (node) await newTable(node.id);
}
