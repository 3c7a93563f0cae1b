/*
 * Turns a change in a table into the description that is told of it, with the names of the table
 * and its node looked up at the time of the call. Values are given twice, by field id and by field
 * name.
 */
import type { TableChange } from '../../shared/records/tables.ts';
import { getNode } from '../map/nodes.ts';
import { getTable } from './tables.ts';

export interface Change {
  action: TableChange['action'];
  actor?: string;
  rowId?: string;
  /** By field id. */
  values?: Record<string, unknown>;
  /** All that the row held before. */
  previous?: Record<string, unknown>;
}

/** What is told of a change in a table. */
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
  // Without a table there are no fields to name the values by, so they are left out.
  if (!values || !table) return described;
  // An id that matches no field stands in as its own name. Where two fields share a name, `values`
  // keeps the later one, while `fieldValues` has both.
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
