import { queryAll, queryGet, queryRun } from '../db.ts';

/** A row at which work is asked for, and the request that does so, or will. */
export interface BatchRow {
  key: string;
  requestId: string;
  /** Why nothing has come of it, in words or as the code of a rule. */
  why?: string;
}

/** Rows of a team's table at which the user has asked for work at once. */
export interface TeamBatch {
  id: string;
  twinId: string;
  /** Those whose end the user hears, or has heard, from the batch alone. */
  rows: BatchRow[];
  /** The user has heard how it ended, and only the team has still to hear of some rows. */
  isTold: boolean;
}

export function keepTeamBatch({ id, twinId, rows, isTold }: TeamBatch): void {
  queryRun('INSERT OR REPLACE INTO twin_batches (id, twin_id, rows_json, is_told) VALUES (?, ?, ?, ?)', [
    id,
    twinId,
    JSON.stringify(rows),
    Number(isTold),
  ]);
}

export function forgetTeamBatch(id: string): void {
  queryRun('DELETE FROM twin_batches WHERE id = ?', [id]);
}

export const listTeamBatches = (): TeamBatch[] =>
  queryAll<{ id: string; twin_id: string; rows_json: string; is_told: number }>(
    'SELECT * FROM twin_batches ORDER BY rowid',
  ).map(({ id, twin_id, rows_json, is_told }) => ({
    ...{ id, twinId: twin_id, rows: JSON.parse(rows_json), isTold: Boolean(is_told) },
  }));

export const isInBatch = (requestId: string): boolean =>
  queryGet(`SELECT 1 FROM twin_batches, json_each(rows_json) AS row WHERE row.value ->> '$.requestId' = ?`, [
    requestId,
  ]) !== null;
