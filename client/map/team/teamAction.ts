import { ref } from 'vue';
import { translate as t } from '../../shared/i18n.ts';
import { useToast } from '../../shared/toast.ts';

/** What the user has begun in the drawer; one thing at a time. Empty while there is nothing. */
export const busyWith = ref('');

/** Does something under a name by which its button knows it; `failed` is the text for what goes wrong. */
export async function act(name: string, failed: string, work: () => Promise<unknown>): Promise<void> {
  if (busyWith.value) return;
  busyWith.value = name;
  try {
    await work();
  } catch (error) {
    useToast().toast.error(t(`mapSharing.team.${failed}`, { message: (error as Error).message }));
  } finally {
    busyWith.value = '';
  }
}
