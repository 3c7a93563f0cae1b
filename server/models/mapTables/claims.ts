import { queryAll, queryRun, runTransaction } from '../db.ts';

/** Rows that an agent has moved to a state to work on them, in one of its turns. */
export interface Claim {
  taskId: string;
  agentId: string;
  fieldId: string;
  state: string;
  rowIds: string[];
}

export interface LeftRows extends Pick<Claim, 'agentId' | 'state'> {
  tableName: string;
  count: number;
}

export function keepClaim({ taskId, agentId, fieldId, state, rowIds }: Claim): void {
  for (const rowId of rowIds) {
    queryRun(
      'INSERT OR REPLACE INTO map_row_claims (row_id, task_id, agent_id, field_id, state) VALUES (?, ?, ?, ?, ?)',
      [rowId, taskId, agentId, fieldId, state],
    );
  }
}

/** Forgets the claims of a turn, or of all; answers how many rows are still where they were moved to. */
export function endClaims(taskId: string | null = null): LeftRows[] {
  return runTransaction(() => {
    const left = queryAll<LeftRows>(
      `SELECT claim.agent_id AS agentId, claim.state, map_tables.name AS tableName, COUNT(*) AS count
        FROM map_row_claims AS claim JOIN map_row_states USING (row_id, field_id, state)
        JOIN map_table_fields ON map_table_fields.id = claim.field_id
        JOIN map_tables ON map_tables.id = map_table_fields.table_id
        WHERE claim.task_id = COALESCE(?, claim.task_id) GROUP BY claim.agent_id, claim.field_id, claim.state`,
      [taskId],
    );
    queryRun('DELETE FROM map_row_claims WHERE task_id = COALESCE(?, task_id)', [taskId]);
    return left;
  });
}
