import type { CapabilityBinding } from '../../shared/records/twinReplica.ts';
import { queryAll, queryRun } from '../db.ts';

interface BindingRecord {
  capability_key: string;
  item_type: CapabilityBinding['itemType'];
  item_id: string;
  updated_at: string;
}

/** Which agents and jobs of this device do what a shared business asks for. */
export const listBindings = (twinId: string): CapabilityBinding[] =>
  queryAll<BindingRecord>(
    'SELECT * FROM twin_capability_bindings WHERE twin_id = ? ORDER BY capability_key',
    [twinId],
  ).map(({ capability_key, item_type, item_id, updated_at }) => ({
    capabilityKey: capability_key,
    itemType: item_type,
    itemId: item_id,
    updatedAt: updated_at,
  }));

export function storeBinding(twinId: string, binding: Omit<CapabilityBinding, 'updatedAt'>): void {
  queryRun(
    `INSERT OR REPLACE INTO twin_capability_bindings (twin_id, capability_key, item_type, item_id, updated_at)
      VALUES (?, ?, ?, ?, ?)`,
    [twinId, binding.capabilityKey, binding.itemType, binding.itemId, new Date().toISOString()],
  );
}

/** An agent, job or app that is deleted does nothing for the team any more. The workflow of an app may stay. */
export function removeBindingsOf(itemId: string, type?: CapabilityBinding['itemType']): boolean {
  return (
    queryRun(
      'DELETE FROM twin_capability_bindings WHERE item_id = ? AND item_type = COALESCE(?, item_type)',
      [itemId, type],
    ).changes > 0
  );
}

export function removeBinding(twinId: string, capabilityKey: string): void {
  queryRun('DELETE FROM twin_capability_bindings WHERE twin_id = ? AND capability_key = ?', [
    twinId,
    capabilityKey,
  ]);
}
