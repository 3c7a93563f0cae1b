import { broadcast } from '../../../events/sse.ts';
import { type Change, describeChange } from '../../../models/mapTables/describeChange.ts';
import { syncTable } from '../wiring/index.ts';

/** Tells who shows a table, and the agents who wait for it, that it has changed. */
export function announce(tableId: string | null, change: Change): void {
  broadcast('table_updated', describeChange(tableId, change));
}

/** What a table is has changed, and so may have for what its agents are to be woken. */
export function announceStructure(tableId: string | null, actor?: string): void {
  if (tableId) syncTable(tableId);
  announce(tableId, { action: 'table_changed', actor });
}
