import type { BusinessTable } from '../../../../server/shared/records/tables.ts';
import { readContract } from '../../../../server/shared/rules/tables/nodeContract.ts';
import { isStateOf } from '../../../../server/shared/rules/tables/tableStates.ts';
import { api } from '../../../shared/api/index.ts';
import { askToConfirm } from '../../../shared/dialogs/index.ts';
import { translate as t } from '../../../shared/i18n.ts';
import { joinList } from '../../../shared/text.ts';
import { useMapStore } from '../../store/map.ts';

/** Asks before rows lose the state that they are in, or nodes the work that they take from it. */
export async function mayRemoveState(table: BusinessTable, fieldId: string, state: string): Promise<boolean> {
  const { selects } = await api.getMapTableCounts(table.id);
  const n = selects[fieldId]?.counts[state] ?? 0;
  const losses = [n > 0 && t('table.stateHeld', { n }), describeTakers(table, fieldId, [state])];
  return mayRemove(t('table.removeState', { state }), losses);
}

/** The same for what they hold in a field, and for all its states. */
export async function mayRemoveField(
  table: BusinessTable | null | undefined,
  { id, name }: { id: string; name: string },
): Promise<boolean> {
  const { rows: n } = await api.getMapFieldUse(id);
  const states = table?.fields.find(field => field.id === id)?.options?.map(({ value }) => value) ?? [];
  const losses = [n > 0 && t('table.fieldHeld', { n }), table && describeTakers(table, id, states)];
  return mayRemove(t('table.removeField', { name }), losses);
}

/** The nodes that wait for rows in some states of a field; empty when there are none. */
function describeTakers(table: BusinessTable, id: string, states: string[]): string {
  const takers = [...useMapStore().places.values()].filter(({ node }) =>
    readContract(node).consumes.some(
      ({ tableId, state }) =>
        tableId === table.id && state && states.includes(state) && isStateOf({ id }, state, table),
    ),
  );
  const nodes = joinList(takers.map(({ node }) => node.name));
  return nodes && t('table.stateTaken', { nodes });
}

async function mayRemove(title: string, losses: (string | false | null | undefined)[]): Promise<boolean> {
  const text = losses.filter(Boolean).join('\n');
  return !text || askToConfirm({ title, text, danger: true });
}
