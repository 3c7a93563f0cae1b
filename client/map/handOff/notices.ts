import type { WiringEntry } from '../../../server/shared/records/map.ts';
import { api } from '../../shared/api/index.ts';

/** What wakes the agents of a node when a table has rows for it. */
export const watchersOf = (wiring: WiringEntry[], tableId: string): WiringEntry[] =>
  wiring.filter(entry => entry.tableId === tableId);

export const isNotified = (watchers: WiringEntry[]): boolean => watchers.some(({ enabled }) => enabled);

/** Has an agent of the node woken by the table, or nobody any more. */
export async function toggleNotice(
  nodeId: string,
  tableId: string,
  { watchers, agentId }: { watchers: WiringEntry[]; agentId: string },
): Promise<void> {
  if (!isNotified(watchers)) return void (await api.wireMapNode(nodeId, { agentId, tableId }));
  for (const watcher of watchers) {
    await api.wireMapNode(nodeId, { agentId: watcher.agentId, tableId, on: false });
  }
}
