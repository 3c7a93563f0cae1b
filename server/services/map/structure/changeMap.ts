import { broadcast } from '../../../events/sse.ts';
import { runTransaction } from '../../../models/db.ts';

/** Changes the map, all of it or nothing, and has everybody who shows it read it again. */
export function changeMap<T>(change: () => T extends PromiseLike<unknown> ? never : T): T {
  const result = runTransaction(change);
  broadcast('map_updated', {});
  return result;
}
