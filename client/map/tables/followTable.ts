import { onScopeDispose } from 'vue';
import type { TableChange } from '../../../server/shared/records/tables.ts';
import { sseBus } from '../../shared/live/liveEvents.ts';

/** Tells of every change of a table and of its rows, as long as the calling component is there. */
export function followTable(
  tableId: () => string | null | undefined,
  onChange: (change: TableChange) => unknown,
): void {
  const stop = sseBus.follow({
    table_updated(change) {
      if (change.tableId === tableId()) onChange(change);
    },
  });
  onScopeDispose(stop);
}
