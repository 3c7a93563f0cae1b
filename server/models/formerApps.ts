import { queryGet, queryRun } from './db.ts';

// Apps may come again under the id of one that was deleted. What that has left belongs to the same app alone.

const TRACES = [
  'UPDATE job_executions SET job_id = ? WHERE job_id = ?',
  'UPDATE map_mounts SET item_id = ? WHERE item_id = ?',
  'UPDATE twin_capability_bindings SET item_id = ? WHERE item_id = ?',
  'UPDATE app_definitions SET app_id = ? WHERE app_id = ?',
];

export const noteDeletedApp = (id: string): unknown =>
  queryRun('INSERT OR IGNORE INTO app_generations (app_id, generation) VALUES (?, 0)', [id]);

/** Earlier releases have noted nothing but its runs. */
export const wasAppHere = (id: string): boolean =>
  queryGet(
    'SELECT 1 FROM app_generations WHERE app_id = ? UNION SELECT 1 FROM job_executions WHERE job_id = ?',
    [id, id],
  ) !== null;

/** Gives what the app has left another name, as its id is that of another app from now on. */
export function renameFormerApp(id: string, name: string): void {
  for (const sql of TRACES) queryRun(sql, [name, id]);
  noteDeletedApp(id);
  queryRun('UPDATE app_generations SET generation = generation + 1 WHERE app_id = ?', [id]);
}

/** How many other apps have had the id before. */
export const generationOf = (id: string): number =>
  queryGet<{ generation: number }>('SELECT generation FROM app_generations WHERE app_id = ?', [id])
    ?.generation ?? 0;
