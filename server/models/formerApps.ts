import { queryRun } from './db.ts';

const TRACES = [
  'UPDATE job_executions SET job_id = ? WHERE job_id = ?',
  'UPDATE map_mounts SET item_id = ? WHERE item_id = ?',
  'UPDATE twin_capability_bindings SET item_id = ? WHERE item_id = ?',
  'UPDATE app_definitions SET app_id = ? WHERE app_id = ?',
];

/** What a deleted app has left gets another name, as its id is that of another app from now on. */
export function renameFormerApp(id: string, name: string): void {
  for (const sql of TRACES) queryRun(sql, [name, id]);
}
