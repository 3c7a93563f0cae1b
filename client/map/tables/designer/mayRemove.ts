import { api } from '../../../shared/api/index.ts';
import { askToConfirm } from '../../../shared/dialogs/index.ts';
import { translate as t } from '../../../shared/i18n.ts';

/** Asks before rows lose the state that they are in. */
export async function mayRemoveState(tableId: string, fieldId: string, state: string): Promise<boolean> {
  const { selects } = await api.getMapTableCounts(tableId);
  const n = selects[fieldId]?.counts[state] ?? 0;
  return n === 0 || mayRemove(t('table.removeState', { state }), t('table.stateHeld', { n }));
}

/** Asks before rows lose what they hold in a field. */
export async function mayRemoveField({ id, name }: { id: string; name: string }): Promise<boolean> {
  const { rows: n } = await api.getMapFieldUse(id);
  return n === 0 || mayRemove(t('table.removeField', { name }), t('table.fieldHeld', { n }));
}

const mayRemove = (title: string, text: string) => askToConfirm({ title, text, danger: true });
