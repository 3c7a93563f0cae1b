/*
 * Looks up how many rows hold a state and asks the user to confirm its removal only when there are
 * some.
 */
import { api } from '../../../shared/api/index.ts';
import { askToConfirm } from '../../../shared/dialogs/index.ts';
import { translate as t } from '../../../shared/i18n.ts';

/** Asks before rows lose the state that they are in. */
export async function mayRemoveState(tableId: string, fieldId: string, state: string): Promise<boolean> {
  const { selects } = await api.getMapTableCounts(tableId);
  // A field or state without a count is held by no row.
  const n = selects[fieldId]?.counts[state] ?? 0;
  if (n === 0) return true;
  return askToConfirm({
    title: t('table.removeState', { state }),
    text: t('table.stateHeld', { n }),
    danger: true,
  });
}
