import { queryGet } from './db.ts';

/** The tables whose rows have an order, within the rows that share the value of a column. */
type Ordered =
  | 'map_businesses'
  | 'map_pipelines'
  | 'map_nodes'
  | 'map_mounts'
  | 'map_data_refs'
  | 'map_tables'
  | 'map_table_fields';
type Parent = 'business_id' | 'pipeline_id' | 'node_id' | 'table_id';

/** The place behind all others; gaps that deleted rows have left stay. */
export function nextSort(table: Ordered, parent?: Parent, parentId?: string): number {
  const where = parent ? `WHERE ${parent} = ?` : '';
  const sql = `SELECT COALESCE(MAX(sort) + 1, 0) AS next FROM ${table} ${where}`;
  return queryGet<{ next: number }>(sql, parent ? [parentId] : [])!.next;
}
