import { randomUUID } from 'node:crypto';
import type {
  ExecutionContext,
  ExecutionRow,
  ExecutionStatus,
  ExecutionSummary,
  JobExecution,
  StepRow,
  StepSnapshot,
} from '../shared/records/jobs.ts';
import { NODE_ID } from './contextMembers.ts';
import { queryAll, queryGet, queryRun, runTransaction } from './db.ts';
import { readList, readRecord } from './jsonColumns.ts';

/** Times of one second sort by their rows. */
const NEWEST_FIRST = 'ORDER BY julianday(started_at) DESC, rowid DESC';

type Steps = Pick<StepRow, 'id' | 'title' | 'status' | 'output' | 'agent'>[];

/** Begins the record of a run. */
export function createExecution(
  jobId: string,
  inputSummary: string | null = null,
  context: ExecutionContext | null = null,
): { id: string } {
  const id = randomUUID();
  queryRun(
    `INSERT INTO job_executions (id, job_id, input_summary, context_json, closeout_status)
      VALUES (?, ?, ?, ?, ?)`,
    [
      id,
      jobId,
      inputSummary,
      context && JSON.stringify(context),
      context?.returnToAgentId ? 'pending' : null,
    ],
  );
  return { id };
}

export const completeExecution = (id: string, steps?: Steps): boolean => endExecution(id, 'completed', steps);
export const failExecution = (id: string, steps?: Steps): boolean => endExecution(id, 'error', steps);
export const cancelExecution = (id: string, steps?: Steps): boolean => endExecution(id, 'cancelled', steps);

/** A run ends once: of those who want to end it only the first succeeds. */
function endExecution(id: string, status: ExecutionStatus, steps?: Steps): boolean {
  const snapshot = steps?.map(
    ({ id: stepId, title, status: stepStatus, output, agent }): StepSnapshot => ({
      stepId,
      title,
      status: stepStatus,
      output,
      agent,
    }),
  );
  const { changes } = queryRun(
    `UPDATE job_executions SET status = ?, completed_at = CURRENT_TIMESTAMP, steps_data = ?
      WHERE id = ? AND status = 'running'`,
    [status, snapshot && JSON.stringify(snapshot), id],
  );
  return changes === 1;
}

export function getExecution(id: string): JobExecution | null {
  const row = queryGet<ExecutionRow>('SELECT * FROM job_executions WHERE id = ?', [id]);
  return row && asExecution(row);
}

export function getExecutionsForJob(jobId: string): JobExecution[] {
  return executions('WHERE job_id = ?', [jobId]);
}

/** The runs of a job for a list: all that their steps wrote would weigh megabytes. */
export function listExecutionsOfJob(jobId: string): ExecutionSummary[] {
  return queryAll<ExecutionSummary>(
    `SELECT id, job_id, status, started_at, completed_at, input_summary, closeout_status, closeout_message,
      handoff_task_id, closed_at FROM job_executions WHERE job_id = ? ${NEWEST_FIRST}`,
    [jobId],
  );
}

/** When the runs of a job have begun since a moment. */
export const listStarts = (jobId: string, since: Date): string[] =>
  queryAll<{ started_at: string }>(
    'SELECT started_at FROM job_executions WHERE job_id = ? AND julianday(started_at) >= julianday(?)',
    [jobId, since.toISOString()],
  ).map(run => run.started_at);

/** The newest runs for a node of the business map. */
export function getExecutionsForNode(nodeId: string, limit = -1): JobExecution[] {
  return executions(`WHERE ${NODE_ID} = ?`, [nodeId, limit], 'LIMIT ?');
}

/** Merges the patch into what is known of the run; false when there is no such run. */
export function updateExecutionContext(id: string, patch: ExecutionContext): boolean {
  return runTransaction(() => {
    const row = queryGet<ExecutionRow>('SELECT context_json FROM job_executions WHERE id = ?', [id]);
    if (!row) return false;
    const context = { ...readRecord<ExecutionContext>(row.context_json), ...patch };
    queryRun('UPDATE job_executions SET context_json = ? WHERE id = ?', [JSON.stringify(context), id]);
    return true;
  });
}

/** The triggers that have led to the newest run of a job, the latest last. */
export function triggersOfJob(jobId: string): string[] {
  const row = queryGet<{ triggers: string | null }>(
    `SELECT context_json ->> '$.triggers' AS triggers FROM job_executions WHERE job_id = ? ${NEWEST_FIRST} LIMIT 1`,
    [jobId],
  );
  return readList(row?.triggers ?? null);
}

/** Removes the record of a run and of the knowledge that was looked up in it. */
export function deleteExecution(id: string): void {
  runTransaction(() => {
    queryRun('DELETE FROM map_execution_knowledge_calls WHERE execution_id = ?', [id]);
    queryRun('DELETE FROM job_executions WHERE id = ?', [id]);
  });
}

/** What a run has produced: the words of its last step that wrote something. The chat history is never asked. */
export function finalOutput({ stepsData, context }: JobExecution): string | null {
  const output = stepsData.findLast(step => step.output)?.output ?? context?.finalOutput;
  return (businessOutput(output) as string | undefined) ?? null;
}

/** The part of a reply that is meant for people: what comes before the first marker at the start of a line. */
export function businessOutput(reply: unknown): unknown {
  if (typeof reply !== 'string') return reply;
  const marker = /(?:^|\n)[ \t]*\[WORKFLOW(?:\]|\s[^[\]]*\])/.exec(reply);
  return (marker ? reply.slice(0, marker.index) : reply).trim();
}

function executions(where: string, params: unknown[], limit = ''): JobExecution[] {
  const sql = `SELECT * FROM job_executions ${where} ${NEWEST_FIRST} ${limit}`;
  return queryAll<ExecutionRow>(sql, params).map(asExecution);
}

function asExecution(row: ExecutionRow): JobExecution {
  return {
    ...row,
    context: readRecord<ExecutionContext>(row.context_json),
    stepsData: readList<StepSnapshot>(row.steps_data),
  };
}
