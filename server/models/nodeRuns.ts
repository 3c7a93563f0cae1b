import type { ExecutionRow } from '../shared/records/jobs.ts';
import { NODE_ID, REPLACED_BY, RETURN_AGENT } from './contextMembers.ts';
import { queryAll } from './db.ts';

export type NodeRun = Pick<ExecutionRow, 'id' | 'job_id' | 'status' | 'closeout_status'> & {
  nodeId: string;
  returnToAgentId: string | null;
};

/**
 * The runs of all nodes, the newest first, without anything that they have read or written. Another one goes on in the
 * place of those that are missing.
 */
export function listNodeRuns(): NodeRun[] {
  return queryAll<NodeRun>(
    `SELECT id, job_id, status, closeout_status, ${NODE_ID} AS nodeId, ${RETURN_AGENT} AS returnToAgentId
      FROM job_executions WHERE ${NODE_ID} IS NOT NULL AND ${REPLACED_BY} IS NULL
      ORDER BY julianday(started_at) DESC, rowid DESC`,
  );
}
