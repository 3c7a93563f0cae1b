import { broadcast } from '../../events/sse.ts';
import { queryRun, runTransaction } from '../db.ts';

const KEEP_NAME = "UPDATE map_mounts SET alias = COALESCE(NULLIF(alias, ''), ?)";

/** What is deleted stays on the business map until the user takes it off, and is called there what it was called. */
export function keepNameOnMap(id: string, name: string): void {
  runTransaction(() => {
    const mounts = queryRun(`${KEEP_NAME} WHERE item_id = ?`, [name, id]);
    const references = queryRun(
      "UPDATE map_data_refs SET alias = COALESCE(NULLIF(alias, ''), ?) WHERE ref_id = ?",
      [name, id],
    );
    if (mounts.changes + references.changes > 0) broadcast('map_updated', {});
  });
}

/** The same for the app alone that was made of a workflow, which has a name of its own. */
export function keepAppNameOnMap(id: string, name: string): void {
  const { changes } = queryRun(`${KEEP_NAME} WHERE item_id = ? AND item_type = 'app'`, [name, id]);
  if (changes > 0) broadcast('map_updated', {});
}

/** What is called on the map as it was itself is so after it was renamed, too. */
export function renameOnMap(id: string, oldName: string, name: string): void {
  if (name === oldName) return;
  const sql = 'UPDATE map_mounts SET alias = ? WHERE item_id = ? AND alias = ?';
  if (queryRun(sql, [name, id, oldName]).changes > 0) broadcast('map_updated', {});
}
