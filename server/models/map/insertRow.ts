import { queryRun } from '../db.ts';

type MapTable =
  | 'map_businesses'
  | 'map_pipelines'
  | 'map_nodes'
  | 'map_tables'
  | 'map_table_fields'
  | 'map_mounts'
  | 'map_data_refs'
  | 'map_node_knowledge'
  | 'map_links';

/** Stores a row as it is given, by its columns: these are names in the code, never anything from outside. */
export function insertMapRow(table: MapTable, row: Record<string, string | number | null | undefined>): void {
  const columns = Object.keys(row);
  const places = columns.map(() => '?');
  queryRun(`INSERT INTO ${table} (${columns.join(', ')}) VALUES (${places.join(', ')})`, Object.values(row));
}
