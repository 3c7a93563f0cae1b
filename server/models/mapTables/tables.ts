/*
 * Stores tables and hands them out complete with their fields, which live in a database table of
 * their own. Lists fetch the fields of all their tables with one call of `listFieldsOf`, and
 * deleting takes rows and fields along.
 */
import { randomUUID } from 'node:crypto';
import type { BusinessTable } from '../../shared/records/tables.ts';
import { queryAll, queryGet, queryRun, runTransaction } from '../db.ts';
import { nextSort } from '../nextSort.ts';
import { deleteFieldsOf, listFieldsOf } from './fields.ts';

type TableRecord = Omit<BusinessTable, 'fields'>;

/** Those that were made at a node, or all of a business, or simply all. */
export function listTables(nodeId?: string | null, businessId?: string | null): BusinessTable[] {
  // A node goes before a business if both are given, and an empty id counts as none. Only fixed
  // text gets into the statement; the id is bound.
  const place = nodeId ? 'WHERE node_id = ?' : businessId ? 'WHERE business_id = ?' : '';
  const records = queryAll<TableRecord>(
    `SELECT * FROM map_tables ${place} ORDER BY sort, created_at, rowid`,
    place ? [nodeId || businessId] : [],
  );
  // One query for all fields, instead of one for each table.
  const fields = listFieldsOf(records.map(({ id }) => id));
  return records.map(record => ({ ...record, fields: fields.get(record.id) ?? [] }));
}

export function getTable(id: string): BusinessTable | null {
  const record = queryGet<TableRecord>('SELECT * FROM map_tables WHERE id = ?', [id]);
  return record && { ...record, fields: listFieldsOf([id]).get(id) ?? [] };
}

export function addTable(table: Pick<BusinessTable, 'node_id' | 'business_id' | 'name' | 'icon'>): string {
  const id = randomUUID();
  queryRun('INSERT INTO map_tables (id, node_id, business_id, name, icon, sort) VALUES (?, ?, ?, ?, ?, ?)', [
    id,
    table.node_id,
    table.business_id,
    table.name,
    table.icon,
    nextSort('map_tables', 'node_id', table.node_id),
  ]);
  return id;
}

/** What is absent keeps its value; a name of null does too. */
export function changeTable(id: string, changes: { name?: string | null; icon?: string | null }): void {
  // Presence decides here, not the value: `{ icon: null }` or an empty icon clears it, while `{
  // name: 'Orders' }` leaves it alone. COALESCE could not tell these apart. The second statement
  // runs in either case, so a new icon also moves `updated_at`.
  if ('icon' in changes) queryRun('UPDATE map_tables SET icon = ? WHERE id = ?', [changes.icon || null, id]);
  queryRun('UPDATE map_tables SET name = COALESCE(?, name), updated_at = CURRENT_TIMESTAMP WHERE id = ?', [
    changes.name,
    id,
  ]);
}

/** With its fields and rows. */
export function deleteTable(id: string): void {
  // One transaction, so that a failure midway doesn't leave a table without its rows or fields.
  runTransaction(() => {
    queryRun('DELETE FROM map_table_rows WHERE table_id = ?', [id]);
    deleteFieldsOf(id);
    queryRun('DELETE FROM map_tables WHERE id = ?', [id]);
  });
}
