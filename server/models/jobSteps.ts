import { randomUUID } from 'node:crypto';
import { broadcast } from '../events/sse.ts';
import { queryGet, queryRun } from './db.ts';

export interface StepRow {
  id: string;
  job_id: string;
  step_order: number;
  step_type: string;
  title: string;
  description: string | null;
  agent: string | null;
  plandeck_id: string | null;
  status: string;
  created_at: string;
  output: string | null;
  /** JSON of the step's earlier runs. */
  history: string | null;
  /** JSON of where the step leads when it passes or fails. */
  transitions: string | null;
  node_id: string | null;
}

export interface StepFields {
  stepOrder?: number;
  stepType?: string;
  title?: string;
  description?: string | null;
  agent?: string | null;
  plandeckId?: string | null;
  status?: string;
  output?: string | null;
  history?: string | null;
  transitions?: string | null;
  nodeId?: string | null;
}

export function getStep(id: string): StepRow | null {
  return queryGet<StepRow>('SELECT * FROM job_steps WHERE id = ?', [id]);
}

export function createStep(
  fields: Omit<StepFields, 'output' | 'history'> & { jobId: string; title: string; id?: string },
): { id: string } {
  const { id = randomUUID(), jobId, stepOrder, stepType = 'task', title, status = 'pending' } = fields;
  queryRun(
    `INSERT INTO job_steps (id, job_id, step_order, step_type, title, description, agent, plandeck_id, status,
      transitions, node_id) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    [
      id,
      jobId,
      stepOrder || 0,
      stepType,
      title,
      fields.description || null,
      fields.agent || null,
      fields.plandeckId || null,
      status,
      fields.transitions || null,
      fields.nodeId || null,
    ],
  );
  broadcast('step_updated', { stepId: id, jobId, status });
  return { id };
}

/** Null clears the output, the history, the transitions and the node; other members then keep their value. */
export function updateStep(id: string, changes: StepFields): StepRow | null {
  const stored = getStep(id);
  if (!stored) return null;
  queryRun(
    `UPDATE job_steps SET step_order = ?, step_type = ?, title = ?, description = ?, agent = ?, plandeck_id = ?,
      status = ?, output = ?, history = ?, transitions = ?, node_id = ? WHERE id = ?`,
    [
      changes.stepOrder ?? stored.step_order,
      changes.stepType ?? stored.step_type,
      changes.title ?? stored.title,
      changes.description ?? stored.description,
      changes.agent ?? stored.agent,
      changes.plandeckId ?? stored.plandeck_id,
      changes.status ?? stored.status,
      'output' in changes ? changes.output : stored.output,
      'history' in changes ? changes.history : stored.history,
      'transitions' in changes ? changes.transitions : stored.transitions,
      'nodeId' in changes ? changes.nodeId : stored.node_id,
      id,
    ],
  );
  const step = getStep(id)!;
  broadcast('step_updated', { stepId: id, jobId: step.job_id, status: step.status });
  return step;
}

export function deleteStep(id: string): void {
  const step = getStep(id);
  if (!step) return;
  queryRun('DELETE FROM job_steps WHERE id = ?', [id]);
  broadcast('step_updated', { stepId: id, jobId: step.job_id, status: 'deleted' });
}

export function deleteStepsForJob(jobId: string): void {
  queryRun('DELETE FROM job_steps WHERE job_id = ?', [jobId]);
}

/** Steps that aren't listed keep their place, and ids of other jobs change nothing. */
export function reorderSteps(jobId: string, stepIds: string[]): void {
  stepIds.forEach((id, index) => {
    queryRun('UPDATE job_steps SET step_order = ? WHERE id = ? AND job_id = ?', [index, id, jobId]);
  });
}
