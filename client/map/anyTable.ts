import type { TableChange } from '../../server/shared/records/tables.ts';

/** What is told of a change of any table, the user's own or one that a team shares. */
export interface AnyTableChange extends Pick<TableChange, 'tableId' | 'rowId'> {
  nodeId?: string | null;
  action: string;
}

export const onAnyTable = (handler: (change: AnyTableChange) => void) => ({
  table_updated: handler,
  twin_table_changed: handler,
});
