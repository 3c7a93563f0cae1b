import { broadcast } from '../../events/sse.ts';
import { queryRun, runTransaction } from '../db.ts';

/** What is deleted stays on the business map until the user takes it off, and is called there what it was called. */
export function keepNameOnMap(id: string, name: string): void {
  runTransaction(() => {
    const mounts = queryRun(
      "UPDATE map_mounts SET alias = COALESCE(NULLIF(alias, ''), ?) WHERE item_id = ?",
      [name, id],
    );
    const references = queryRun(
      "UPDATE map_data_refs SET alias = COALESCE(NULLIF(alias, ''), ?) WHERE ref_id = ?",
      [name, id],
    );
    if (mounts.changes + references.changes > 0) broadcast('map_updated', {});
  });
}
