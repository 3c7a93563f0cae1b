/*
 * Hangs items on nodes of the map. A mount holds only the type and id of its item, with an alias,
 * a place and a JSON config of its own, so one item can be looked up from its node or the other
 * way round, from the item to the places where it hangs.
 */
import { randomUUID } from 'node:crypto';
import type { MapMount, MountConfig, MountType } from '../../shared/records/map.ts';
import { queryAll, queryGet, queryRun } from '../db.ts';
import { readRecord } from '../jsonColumns.ts';
import { nextSort } from '../nextSort.ts';

/** What hangs on a node, or only what is of some types. */
export function listMounts(nodeId: string, ...types: MountType[]): MapMount[] {
  const mounts = queryAll<MapMount>(
    'SELECT * FROM map_mounts WHERE node_id = ? ORDER BY sort, created_at, rowid',
    [nodeId],
  );
  // Naming no type means all types, not none. The filter keeps the order of the query.
  return types.length > 0 ? mounts.filter(({ item_type: type }) => types.includes(type)) : mounts;
}

/** What hangs on some nodes, in one order. */
export const listMountsAt = (nodeIds: string[]): MapMount[] =>
  queryAll(
    'SELECT * FROM map_mounts WHERE node_id IN (SELECT value FROM json_each(?)) ORDER BY sort, created_at, rowid',
    [JSON.stringify(nodeIds)],
  );

/** Where an item hangs. */
export const listMountsOf = (type: MountType, itemId: string): MapMount[] =>
  queryAll('SELECT * FROM map_mounts WHERE item_type = ? AND item_id = ? ORDER BY created_at, rowid', [
    type,
    itemId,
  ]);

export const getMount = (id: string): MapMount | null =>
  queryGet('SELECT * FROM map_mounts WHERE id = ?', [id]);

export function addMount(mount: {
  nodeId: string;
  itemType: MountType;
  itemId: string;
  alias?: string | null;
}): string {
  const id = randomUUID();
  queryRun(
    'INSERT INTO map_mounts (id, node_id, item_type, item_id, alias, sort) VALUES (?, ?, ?, ?, ?, ?)',
    [
      id,
      mount.nodeId,
      mount.itemType,
      mount.itemId,
      mount.alias || null,
      nextSort('map_mounts', 'node_id', mount.nodeId),
    ],
  );
  return id;
}

export function removeMount(id: string): void {
  queryRun('DELETE FROM map_mounts WHERE id = ?', [id]);
}

/**
 * A mount without a config reads as an empty object, so callers can look up members without a
 * check for null.
 */
export const readMountConfig = (mount: MapMount): MountConfig =>
  readRecord<MountConfig>(mount.config_json ?? null) ?? {};

/**
 * Replaces the whole config. To change one member, read the config with readMountConfig, merge the
 * change into it and store the result.
 */
export function storeMountConfig(id: string, config: MountConfig): void {
  queryRun('UPDATE map_mounts SET config_json = ? WHERE id = ?', [JSON.stringify(config), id]);
}
