/*
 * Builds the menu of a business and the dialogs behind it. A menu entry does nothing until it is
 * run; then it opens a dialog, and the dialog is handed an `act` that sends the request. The
 * business is the one the menu was built from, so its names and its sharing are as they stood
 * then.
 */
import { Pencil, Share, Trash2, UsersRound } from '@lucide/vue';
import type { BusinessEntry } from '../../../server/shared/records/map.ts';
import { api } from '../../shared/api/index.ts';
import { openDialog } from '../../shared/dialogs/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import type { MenuEntry } from '../../shared/menu.ts';
import DeleteQuestion from '../dialogs/DeleteQuestion.vue';
import NameDialog from '../dialogs/NameDialog.vue';
import { isShared } from '../isShared.ts';
import { shareBusiness, shareLabel } from '../sharing/shareBusiness.ts';
import { useTeamStore } from '../store/team.ts';

export const addBusiness = () =>
  openDialog(NameDialog, {
    title: t('map.edit.business.new'),
    hint: t('map.edit.business.about'),
    act: api.createMapBusiness,
  });

export function businessMenu(business: BusinessEntry): MenuEntry[] {
  // Built before the branch because both menus hold it.
  const share = { label: shareLabel(business), icon: Share, run: () => shareBusiness(business) };
  // A shared business can't be renamed or deleted from here: the way to its team takes the place
  // of those entries.
  if (isShared(business)) {
    const open = () => useTeamStore().open(business.teamTwinId ?? null);
    return [{ label: t('mapSharing.action.collaborate'), icon: UsersRound, run: open }, share];
  }
  return [
    { label: t('map.edit.names'), icon: Pencil, run: () => editBusiness(business) },
    share,
    '-',
    { label: t('map.edit.business.delete'), icon: Trash2, danger: true, run: () => deleteBusiness(business) },
  ];
}

const editBusiness = ({ id, name, description }: BusinessEntry) =>
  openDialog(NameDialog, {
    title: t('map.edit.business.edit'),
    id,
    name,
    description,
    hint: t('map.edit.business.about'),
    // The id is bound here, so the dialog has to pass on only the texts.
    act: texts => api.updateMapBusiness(id, texts),
  });

const deleteBusiness = ({ id, name }: BusinessEntry) =>
  openDialog(DeleteQuestion, {
    title: t('map.edit.business.delete'),
    text: t('map.edit.business.deleteText', { name }),
    act: () => api.deleteMapBusiness(id),
  });
