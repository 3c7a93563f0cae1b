import { onScopeDispose } from 'vue';
import { sseBus } from '../../shared/live/liveEvents.ts';
import { type AnyTableChange, onAnyTable } from '../anyTable.ts';

/** Tells of every change of a table and of its rows, as long as the calling component is there. */
export function followTable(
  tableId: () => string | null | undefined,
  onChange: (change: AnyTableChange) => unknown,
): void {
  const stop = sseBus.follow(
    onAnyTable(change => {
      if (change.tableId === tableId()) onChange(change);
    }),
  );
  onScopeDispose(stop);
}
