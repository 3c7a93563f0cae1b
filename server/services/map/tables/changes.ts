import { broadcast } from '../../../events/sse.ts';
import { getNode } from '../../../models/map/nodes.ts';
import { getTable } from '../../../models/mapTables/tables.ts';
import type { TableChange } from '../../../shared/records/tables.ts';
import { syncTable } from '../wiring/index.ts';

interface Change {
  action: TableChange['action'];
  actor?: string;
  rowId?: string;
  /** By field id. */
  values?: Record<string, unknown>;
  /** All that the row held before. */
  previous?: Record<string, unknown>;
}

/** Tells who shows a table, and the agents who wait for it, that it has changed. */
export function announce(tableId: string | null, change: Change): void {
  broadcast('table_updated', describeChange(tableId, change));
}

/** What a table is has changed, and so may have for what its agents are to be woken. */
export function announceStructure(tableId: string | null, actor?: string): void {
  if (tableId) syncTable(tableId);
  announce(tableId, { action: 'table_changed', actor });
}

export function describeChange(tableId: string | null, change: Change): TableChange {
  const { action, actor = 'user', rowId, values, previous } = change;
  const table = tableId ? getTable(tableId) : null;
  const described: TableChange = {
    tableId,
    tableName: table?.name ?? null,
    nodeId: table?.node_id ?? null,
    nodeName: (table && getNode(table.node_id)?.name) ?? null,
    action,
    actor,
    ...(rowId && { rowId }),
  };
  if (!values || !table) return described;
  const nameOf = (id: string) => table.fields.find(field => field.id === id)?.name ?? id;
  return {
    ...described,
    fieldValues: { ...values },
    values: Object.fromEntries(Object.entries(values).map(([id, value]) => [nameOf(id), value])),
    ...(previous && {
      previousFieldValues: Object.fromEntries(Object.keys(values).map(id => [id, previous[id] ?? null])),
    }),
  };
}
