import { askToConfirm } from '../../shared/dialogs/index.ts';
import { whenShown } from '../../shared/stores/navigation.ts';

/** The user may be elsewhere by the time that something is to be asked. */
export async function ask(...question: Parameters<typeof askToConfirm>): Promise<boolean> {
  await whenShown('templates');
  return askToConfirm(...question);
}
