import { openDialog } from '../../shared/dialogs/index.ts';
import PickerModal, { type PickerItem } from '../../shared/dialogs/PickerModal.vue';
import { translate } from '../../shared/i18n.ts';
import { useToast } from '../../shared/toast.ts';

/** Lets the user pick one of some things; when there are none it says so, or why. */
export async function pick<Item extends PickerItem>(
  title: string,
  items: Item[],
  whyNone = translate('map.picker.empty'),
): Promise<Item | undefined> {
  if (items.length === 0) return void useToast().toast.error(whyNone);
  const coloured = items.map(item => ({ ...item, color: item.color ?? 'var(--color-accent)' }));
  const picked = await openDialog(PickerModal, { title, items: coloured });
  return items.find(({ id }) => id === picked?.id);
}
