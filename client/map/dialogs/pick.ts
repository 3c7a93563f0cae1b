import { openDialog } from '../../shared/dialogs/index.ts';
import { translate } from '../../shared/i18n.ts';
import { useToast } from '../../shared/toast.ts';
import PickerDialog, { type PickerItem } from './PickerDialog.vue';

/** Lets the user pick one of some things; when there are none it says so, or why. */
export async function pick<Item extends PickerItem>(
  title: string,
  items: Item[],
  whyNone = translate('map.picker.empty'),
): Promise<Item | undefined> {
  if (items.length === 0) return void useToast().toast.error(whyNone);
  const picked = await openDialog(PickerDialog, { title, items });
  return items.find(({ id }) => id === picked);
}
