import type { BusinessEntry } from '../../../server/shared/records/map.ts';
import { openDialog } from '../../shared/dialogs/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { isShared } from '../isShared.ts';
import { useMapStore } from '../store/map.ts';
import { useMapPanelStore } from '../store/panel.ts';
import { useTeamStore } from '../store/team.ts';
import ShareDialog from './ShareDialog.vue';

/** What passing a business on is called; one that a team shares can only be taken along. */
export const shareLabel = (business: BusinessEntry): string =>
  t(`mapSharing.action.${isShared(business) ? 'exportCopy' : 'share'}`);

/** Shows what the team has got, once it is on the map. */
export async function shareBusiness(business: BusinessEntry): Promise<void> {
  const twinId = await openDialog(ShareDialog, { business });
  if (!twinId) return;
  const map = useMapStore();
  await map.tree.load();
  const shared = map.tree.content?.businesses.find(({ teamTwinId }) => teamTwinId === twinId);
  if (!shared) return;
  useMapPanelStore().openBusiness(shared.id);
  useTeamStore().open(twinId);
}
