import { listHooks } from '../../../models/hooks.ts';
import { getContract, storeContract } from '../../../models/map/nodes.ts';
import { renameClaimed } from '../../../models/mapTables/claims.ts';
import { tableRefs } from '../../../models/mapTables/references.ts';
import * as rows from '../../../models/mapTables/rows.ts';
import type { EventConfig } from '../../../shared/records/hooks.ts';
import type { TableField } from '../../../shared/records/tables.ts';
import { isStateOf } from '../../../shared/rules/tables/tableStates.ts';
import { wiringOf } from '../../../shared/rules/triggers.ts';
import { changeTrigger, pauseTrigger } from '../../hooks/index.ts';
import { unwireHandOff } from '../wiring/index.ts';

/**
 * Gives states of a field other names wherever they stand: in the rows, in what agents have taken of them, in what nodes have
 * agreed on, and in what agents wait for. To be called in a transaction.
 */
export function renameStates(field: TableField, fields: TableField[], names: Record<string, string>): void {
  if (Object.keys(names).length === 0) return;
  rows.renameStates(field, names);
  renameClaimed(field.id, names);
  /** Whoever still waits for a state that had this name before would get the rows of another one. */
  const isOther = (state: string) => !Object.hasOwn(names, state) && Object.values(names).includes(state);

  const tableId = field.table_id;
  for (const { nodeId } of tableRefs(tableId).contracts) {
    const contract = getContract(nodeId);
    const consumes = contract.consumes.flatMap(entry => {
      const { state } = entry;
      if (entry.tableId !== tableId || !state || !isStateOf(field, state, { fields })) return entry;
      return isOther(state) ? [] : { ...entry, state: names[state] ?? state };
    });
    storeContract(nodeId, { ...contract, consumes });
    const takesRows = (entries: typeof consumes) => entries.some(entry => entry.tableId === tableId);
    if (takesRows(contract.consumes) && !takesRows(consumes)) unwireHandOff(nodeId, tableId);
  }

  for (const hook of listHooks()) {
    const { fieldFilters } = (hook.config ?? {}) as Partial<EventConfig>;
    const state = String(fieldFilters?.[field.id]);
    if (names[state]) {
      const renamed = { ...fieldFilters, [field.id]: names[state] };
      changeTrigger(hook.id, { config: { ...(hook.config as EventConfig), fieldFilters: renamed } });
    } else if (isOther(state) && !wiringOf(hook)) pauseTrigger(hook.id);
  }
}
