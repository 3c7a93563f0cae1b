import type { RowValues } from '../../shared/records/tables.ts';
import { currentWorker } from '../../shared/worker.ts';
import { queryAll, queryGet, queryRun } from '../db.ts';

/** The last change of a field. */
interface Write {
  /** Counts all changes, whatever the clock does. */
  seq: number;
  fieldId: string;
  /** The turn or job at work, or else `user`, or `agent:` and its id. */
  writer: string;
}

export function noteWrites(rowId: string, before: RowValues, values: RowValues, actor: string): void {
  const fieldIds = Object.keys({ ...before, ...values });
  const changed = fieldIds.filter(id => (before[id] ?? null) !== (values[id] ?? null));
  if (changed.length === 0) return;
  queryRun(
    `INSERT OR REPLACE INTO map_cell_writes (row_id, field_id, writer)
      SELECT ?, value, ? FROM json_each(?)`,
    [rowId, currentWorker() ?? actor, JSON.stringify(changed)],
  );
}

export const listWrites = (rowId: string): Write[] =>
  queryAll('SELECT seq, field_id AS fieldId, writer FROM map_cell_writes WHERE row_id = ?', [rowId]);

/** The number of the last change so far, of any row. */
export const lastWriteSeq = (): number =>
  queryGet<{ seq: number }>('SELECT COALESCE(MAX(seq), 0) AS seq FROM map_cell_writes')!.seq;
