import { api } from '../../../shared/api/index.ts';
import { inParts } from '../../inParts.ts';

/** As many as the backend changes at once. */
const MAX_ROWS = 500;

/** Gives rows the same values; `onMoved` hears of those that have them, as a later part may fail. Answers how many. */
export async function moveRows(
  tableId: string,
  {
    rowIds,
    values,
    onMoved,
  }: { rowIds: string[]; values: Record<string, string>; onMoved: (ids: string[]) => void },
): Promise<number> {
  let updated = 0;
  for (const some of inParts(rowIds, MAX_ROWS)) {
    updated += (await api.batchUpdateMapRows(tableId, some, values)).updated;
    onMoved(some);
  }
  return updated;
}
