import { api } from '../../../shared/api/index.ts';
import { inParts } from '../../inParts.ts';

/** As many as the backend changes at once. */
const MAX_ROWS = 500;

/**
 * Gives rows the same values; `onMoved` hears of those that have them, as a later part may fail. Answers how many have them,
 * and how many the team has refused, as colleagues were faster, or the member may only read.
 */
export async function moveRows(
  tableId: string,
  {
    rowIds,
    values,
    onMoved,
  }: { rowIds: string[]; values: Record<string, string>; onMoved: (ids: string[]) => void },
): Promise<{ updated: number; refused: number; isForbidden: boolean }> {
  let [updated, refused] = [0, 0];
  let isForbidden = false;
  for (const some of inParts(rowIds, MAX_ROWS)) {
    const answer = await api.batchUpdateMapRows(tableId, some, values);
    // What waits to go out to the team is moved all the same.
    updated += answer.updated + (answer.pending ?? 0);
    refused += answer.conflicts ?? 0;
    isForbidden ||= answer.isForbidden === true;
    onMoved(some);
  }
  return { updated, refused, isForbidden };
}
