import { broadcast } from '../../../../events/sse.ts';
import type { TeamTableChange } from '../../../../shared/records/twinReplica.ts';
import { openTable } from './tables.ts';

type Change = Pick<TeamTableChange, 'action' | 'rowId' | 'values' | 'previousValues' | 'actor'>;

/** Tells who shows a table of what this device has changed; the agents that wait for own tables don't hear it. */
export function announce(tableId: string, change: Change): void {
  const { twin, definition } = openTable(tableId) ?? {};
  broadcast('twin_table_changed', {
    tableId,
    tableName: definition?.name ?? null,
    nodeId: definition?.nodeKey ? `${twin!.id}:node:${definition.nodeKey}` : null,
    nodeName: null,
    scope: 'team',
    teamTwinId: twin?.id ?? null,
    ...change,
  });
}
