import { randomUUID } from 'node:crypto';
import { queryRun } from '../db.ts';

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
