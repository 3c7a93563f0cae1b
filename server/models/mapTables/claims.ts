import { queryAll, queryGet, queryRun, runTransaction } from '../db.ts';

/** Rows that an agent has taken to work on, in one of its turns. */
export interface Claim {
  taskId: string;
  agentId: string;
  fieldId: string;
  state: string;
  rowIds: string[];
  /** They wait in this state until their work is done, instead of having been moved to it when they were taken. */
  stays: boolean;
}

/** A row that somebody has taken and that stays in its state. */
interface TakenRow extends Pick<Claim, 'taskId' | 'agentId' | 'fieldId'> {
  rowId: string;
}

export interface LeftRows extends Pick<Claim, 'agentId' | 'fieldId' | 'state' | 'stays'> {
  tableId: string;
  tableName: string;
  count: number;
  /** How many others of those that were taken with them are not there any more. */
  done: number;
  /** Some were done, and the agent hasn't merely passed over again what it had left before. */
  hasProgress: boolean;
}

export function keepClaim({ taskId, agentId, fieldId, state, rowIds, stays }: Claim): void {
  for (const rowId of rowIds) {
    queryRun(
      `INSERT OR REPLACE INTO map_row_claims (row_id, task_id, agent_id, field_id, state, stays)
        VALUES (?, ?, ?, ?, ?, ?)`,
      [rowId, taskId, agentId, fieldId, state, Number(stays)],
    );
  }
}

/** Stands for the turn where that was cut off, and its agent is to go on with what it had moved. */
const CUT_OFF = '';

const SOME_ROWS = 'row_id IN (SELECT value FROM json_each(?))';

/** Those among some rows that are still in the state in which they were taken. */
export const listTakenRows = (rowIds: string[]): TakenRow[] =>
  queryAll(
    `SELECT row_id AS rowId, task_id AS taskId, agent_id AS agentId, field_id AS fieldId
      FROM map_row_claims JOIN map_row_states USING (row_id, field_id, state) WHERE stays = 1 AND ${SOME_ROWS}`,
    [JSON.stringify(rowIds)],
  );

/** Those among some rows that were taken in this state of a field before, in a turn that has ended without finishing them. */
export const listLeftRows = (rowIds: string[], fieldId: string, state: string): string[] =>
  queryAll<{ rowId: string }>(
    `SELECT row_id AS rowId FROM map_rows_left WHERE field_id = ? AND state = ? AND ${SOME_ROWS}`,
    [fieldId, state, JSON.stringify(rowIds)],
  ).map(({ rowId }) => rowId);

/**
 * The rows that an agent had moved to a state as it took them, in a turn that was cut off; those whose state somebody has changed
 * since are left out.
 */
export const listCutOffRows = (agentId: string, fieldId: string, state: string): string[] =>
  queryAll<{ rowId: string }>(
    `SELECT row_id AS rowId FROM map_row_claims JOIN map_row_states USING (row_id, field_id, state)
      WHERE task_id = '${CUT_OFF}' AND moved_by IS NULL AND agent_id = ? AND field_id = ? AND state = ?`,
    [agentId, fieldId, state],
  ).map(({ rowId }) => rowId);

/** Notes who gives a row another state than those who have taken it know. To be called before that is stored. */
export function noteMove(rowId: string, valuesJson: string, actor: string): void {
  const path = `'$."' || field_id || '"'`;
  queryRun(
    `UPDATE map_row_claims SET moved_by = ? WHERE row_id = ? AND json_extract(?, ${path}) IS NOT
      (SELECT json_extract(values_json, ${path}) FROM map_table_rows WHERE id = row_id)`,
    [actor, rowId, valuesJson],
  );
}

/** The fields of a row that a turn has taken and that somebody other than its agent has changed last. */
export const listMovedFields = (
  rowId: string,
  { taskId, actor }: { taskId: string; actor: string },
): string[] =>
  queryAll<{ fieldId: string }>(
    'SELECT field_id AS fieldId FROM map_row_claims WHERE row_id = ? AND task_id = ? AND moved_by <> ?',
    [rowId, taskId, actor],
  ).map(({ fieldId }) => fieldId);

export function forgetMove(rowId: string, taskId: string): void {
  queryRun('UPDATE map_row_claims SET moved_by = NULL WHERE row_id = ? AND task_id = ?', [rowId, taskId]);
}

/** Rows that agents have taken, or left undone, are in the same state when that gets another name. */
export function renameClaimed(fieldId: string, names: Record<string, string>): void {
  const newNames = JSON.stringify(names);
  // States may change places. None begins with a line break.
  for (const table of ['map_row_claims', 'map_rows_left']) {
    queryRun(
      `UPDATE OR REPLACE ${table} SET state = char(10) || (SELECT value FROM json_each(?) WHERE key = state)
        WHERE field_id = ? AND state IN (SELECT key FROM json_each(?))`,
      [newNames, fieldId, newNames],
    );
    queryRun(
      `UPDATE OR REPLACE ${table} SET state = substr(state, 2) WHERE field_id = ? AND state LIKE char(10) || '%'`,
      [fieldId],
    );
  }
}

const HAS_NO_JOB =
  'claim.row_id NOT IN (SELECT row.value FROM map_batches, json_each(rows_json) AS row WHERE NOT is_over)';

/**
 * Ends the claims of a turn, or of all that the end of the backend has cut off; answers what is still where it was when it was
 * taken, or moved to, but for the rows for which a job runs. What was moved is the agent's to go on with if it `isCutOff`.
 */
export function endClaims(taskId: string | null = null, isCutOff = taskId === null): LeftRows[] {
  // Nearly all turns take no rows.
  if (taskId && !queryGet('SELECT 1 FROM map_row_claims WHERE task_id = ?', [taskId])) return [];
  const ofTurn = `task_id = COALESCE(?, task_id) AND task_id <> '${CUT_OFF}'`;
  return runTransaction(() => {
    const left = queryAll<Record<keyof LeftRows, unknown>>(
      `SELECT claim.agent_id AS agentId, claim.field_id AS fieldId, claim.state, claim.stays,
          map_tables.id AS tableId, map_tables.name AS tableName, COUNT(found.row_id) AS count,
          COUNT(*) - COUNT(found.row_id) AS done,
          MAX(CASE WHEN found.row_id IS NULL THEN COALESCE(times, 0) END)
            >= MIN(CASE WHEN found.row_id IS NOT NULL THEN COALESCE(times, 0) END) AS hasProgress
        FROM map_row_claims AS claim LEFT JOIN map_row_states AS found USING (row_id, field_id, state)
        LEFT JOIN map_rows_left USING (row_id, field_id, state)
        JOIN map_table_fields ON map_table_fields.id = claim.field_id
        JOIN map_tables ON map_tables.id = map_table_fields.table_id
        WHERE ${ofTurn} AND ${HAS_NO_JOB}
        GROUP BY claim.agent_id, claim.field_id, claim.state, claim.stays HAVING count > 0`,
      [taskId],
    );
    queryRun(
      `INSERT INTO map_rows_left (row_id, field_id, state) SELECT row_id, field_id, state FROM map_row_claims
        WHERE stays = 1 AND ${ofTurn} ON CONFLICT DO UPDATE SET times = times + 1`,
      [taskId],
    );
    if (isCutOff) {
      queryRun(
        `UPDATE map_row_claims AS claim SET task_id = '${CUT_OFF}', moved_by = NULL WHERE stays = 0 AND ${ofTurn} AND ${HAS_NO_JOB}`,
        [taskId],
      );
    }
    queryRun(`DELETE FROM map_row_claims WHERE ${ofTurn}`, [taskId]);
    queryRun(`DELETE FROM map_rows_left AS gone WHERE NOT EXISTS (SELECT 1 FROM map_row_states AS found
      WHERE found.row_id = gone.row_id AND found.field_id = gone.field_id AND found.state = gone.state)`);
    return left.map(rows => {
      const [stays, hasProgress] = [rows.stays, rows.hasProgress].map(Boolean);
      return { ...rows, stays, hasProgress } as LeftRows;
    });
  });
}
