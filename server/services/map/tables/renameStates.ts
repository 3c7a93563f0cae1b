import { listHooks } from '../../../models/hooks.ts';
import { getContract, storeContract } from '../../../models/map/nodes.ts';
import { tableRefs } from '../../../models/mapTables/references.ts';
import { renameStates as renameInRows } from '../../../models/mapTables/rows.ts';
import type { EventConfig } from '../../../shared/records/hooks.ts';
import type { TableField } from '../../../shared/records/tables.ts';
import { findState, stateField } from '../../../shared/rules/tables/tableStates.ts';
import { changeTrigger } from '../../hooks/index.ts';

/**
 * Gives states of a field other names wherever they stand: in the rows, in what nodes have agreed on, and in what agents
 * wait for. To be called in a transaction.
 */
export function renameStates(field: TableField, fields: TableField[], names: Record<string, string>): void {
  renameInRows(field, names);

  // A contract names no field, only the state.
  const main = stateField({ fields });
  const isMeant = (state: string) => main?.id === field.id || !main || !findState(main, state);
  const tableId = field.table_id;
  for (const { nodeId } of tableRefs(tableId).contracts) {
    const contract = getContract(nodeId);
    const consumes = contract.consumes.map(entry => {
      const name = entry.tableId === tableId && entry.state && isMeant(entry.state) && names[entry.state];
      return name ? { ...entry, state: name } : entry;
    });
    storeContract(nodeId, { ...contract, consumes });
  }

  for (const { id, config } of listHooks()) {
    const { fieldFilters } = (config ?? {}) as Partial<EventConfig>;
    const name = names[String(fieldFilters?.[field.id])];
    if (name) {
      const renamed = { ...fieldFilters, [field.id]: name };
      changeTrigger(id, { config: { ...(config as EventConfig), fieldFilters: renamed } });
    }
  }
}
