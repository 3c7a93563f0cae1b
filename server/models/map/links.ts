/*
 * Stores directed links between nodes of the map and finds those that touch a set of nodes. The
 * set goes into the query as one JSON array, so any number of ids needs a single parameter, and a
 * link with both ends in the set comes once.
 */
import { randomUUID } from 'node:crypto';
import type { MapLink } from '../../shared/records/map.ts';
import { queryAll, queryRun } from '../db.ts';

/** The links that begin or end at one of these nodes. */
export const listLinksAt = (nodeIds: string[]): MapLink[] =>
  queryAll(
    `WITH own AS (SELECT value FROM json_each(?)) SELECT * FROM map_links
      WHERE from_node_id IN own OR to_node_id IN own ORDER BY created_at, rowid`,
    [JSON.stringify(nodeIds)],
  );

export function addLink(fromNodeId: string, toNodeId: string, label?: string | null): string {
  const id = randomUUID();
  queryRun(`INSERT INTO map_links (id, from_node_id, to_node_id, label, kind) VALUES (?, ?, ?, ?, 'ref')`, [
    id,
    fromNodeId,
    toNodeId,
    label || null,
  ]);
  return id;
}

export function removeLink(id: string): void {
  queryRun('DELETE FROM map_links WHERE id = ?', [id]);
}
