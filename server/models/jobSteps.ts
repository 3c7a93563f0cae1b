/*
 * Keeps the steps of jobs in job_steps, ordered by step_order and then by row, and tells clients
 * about single steps that are created, changed or deleted. Writes that can shift a step's position
 * go through keepPlace as a callback, while other updates run directly. A step cycles through
 * updateStep, which stores what it wrote, and archiveStepHistory, which moves that into the
 * history and makes it pending again. Bulk changes such as resetSteps and reorderSteps send no
 * step_updated themselves, so their callers have to announce them where clients should know.
 */
import { randomUUID } from 'node:crypto';
import { broadcast } from '../events/sse.ts';
import type { JobStep, StepRow, StepRun, StepSummary } from '../shared/records/jobs.ts';
import { queryAll, queryGet, queryRun, runTransaction } from './db.ts';
import { readList } from './jsonColumns.ts';
import { keepPlace } from './runPlace.ts';
import { forgetActions } from './stepActions.ts';

/** How many earlier runs a step keeps; the records of the runs hold what it wrote, too. */
const MAX_HISTORY = 50;

/**
 * For updateStep, output, history, transitions and nodeId count as given once the key is present,
 * so leave the key out to keep the stored value. The JSON texts are stored unchecked.
 */
export interface StepFields {
  stepOrder?: number | null;
  stepType?: string | null;
  title?: string | null;
  description?: string | null;
  agent?: string | null;
  plandeckId?: string | null;
  status?: string | null;
  output?: string | null;
  /** JSON text, as the transitions are. */
  history?: string | null;
  transitions?: string | null;
  nodeId?: string | null;
}

/** In the order in which they are worked on. */
export function getStepsForJob(jobId: string): JobStep[] {
  return queryAll<StepRow>('SELECT * FROM job_steps WHERE job_id = ? ORDER BY step_order, rowid', [
    jobId,
  ]).map(withHistory);
}

/** The steps of a job for a list: after many runs their histories would weigh megabytes. */
export function listStepsOfJob(jobId: string): StepSummary[] {
  type Row = Omit<StepRow, 'history'> & { historyCount: number };
  // The history is counted inside SQLite, so its text never leaves the database. A null or damaged
  // history counts as 0 instead of failing the query.
  return queryAll<Row>(
    `SELECT id, job_id, step_order, step_type, title, description, agent, plandeck_id, status, created_at,
      output, transitions, node_id, CASE WHEN json_valid(history) THEN json_array_length(history) ELSE 0 END AS historyCount
      FROM job_steps WHERE job_id = ? ORDER BY step_order, rowid`,
    [jobId],
  ).map(withOtherNames);
}

export function countSteps(jobId: string): number {
  // COUNT without GROUP BY answers one row even for a job without steps, which is why the result
  // can't be null here.
  return queryGet<{ count: number }>('SELECT COUNT(*) AS count FROM job_steps WHERE job_id = ?', [jobId])!
    .count;
}

export function getStepWithHistory(id: string): JobStep | null {
  const row = getStep(id);
  return row && withHistory(row);
}

export function getStep(id: string): StepRow | null {
  return queryGet<StepRow>('SELECT * FROM job_steps WHERE id = ?', [id]);
}

/**
 * A history that can't be parsed as a list reads as empty, so one damaged column doesn't hide the
 * step.
 */
const withHistory = (row: StepRow): JobStep => ({
  ...withOtherNames(row),
  history: readList<StepRun>(row.history),
});

/** The page calls some columns otherwise. */
function withOtherNames<Row extends Omit<StepRow, 'history'>>(row: Row) {
  // The column names stay beside the added ones: a caller finds both step_order and stepOrder.
  return {
    ...row,
    stepType: row.step_type,
    plandeckId: row.plandeck_id,
    jobId: row.job_id,
    stepOrder: row.step_order,
    nodeId: row.node_id,
    createdAt: row.created_at,
  };
}

export function createStep(
  fields: Omit<StepFields, 'output' | 'history'> & { jobId: string; title: string; id?: string },
): { id: string } {
  const { id = randomUUID(), jobId, title } = fields;
  const status = fields.status ?? 'pending';
  // Without an order a step gets 0. Several such steps list in the order of their creation, but
  // all of them come before a step with order 1.
  const insert = () =>
    queryRun(
      `INSERT INTO job_steps (id, job_id, step_order, step_type, title, description, agent, plandeck_id, status,
        transitions, node_id) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      [
        id,
        jobId,
        fields.stepOrder || 0,
        fields.stepType || 'task',
        title,
        fields.description || null,
        fields.agent || null,
        fields.plandeckId || null,
        status,
        fields.transitions || null,
        fields.nodeId || null,
      ],
    );
  keepPlace(jobId, insert);
  broadcast('step_updated', { stepId: id, jobId, status });
  return { id };
}

/** Null clears the output, the history, the transitions and the node; other members then keep their value. */
export function updateStep(id: string, changes: StepFields): StepRow | null {
  const stored = getStep(id);
  if (!stored) return null;
  // Settled before the update because it also decides whether the step moves.
  const stepOrder = changes.stepOrder ?? stored.step_order;
  const change = () =>
    queryRun(
      `UPDATE job_steps SET step_order = ?, step_type = ?, title = ?, description = ?, agent = ?, plandeck_id = ?,
        status = ?, output = ?, history = ?, transitions = ?, node_id = ? WHERE id = ?`,
      [
        stepOrder,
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
  // Only a new position needs keepPlace: with 2 stored, a change of the title alone leaves 2 and
  // writes directly.
  if (stepOrder === stored.step_order) change();
  else keepPlace(stored.job_id, change);
  // Read again so that the event and the answer carry what is stored now, not the row from before
  // the update.
  const step = getStep(id)!;
  broadcast('step_updated', { stepId: id, jobId: step.job_id, status: step.status });
  return step;
}

export function deleteStep(id: string): void {
  // Read before the row goes, since keepPlace and the event both need its job_id.
  const step = getStep(id);
  if (!step) return;
  keepPlace(step.job_id, () => queryRun('DELETE FROM job_steps WHERE id = ?', [id]));
  broadcast('step_updated', { stepId: id, jobId: step.job_id, status: 'deleted' });
}

/**
 * Sends no event; deleteJob, which calls this within its transaction, broadcasts job_deleted
 * itself.
 */
export function deleteStepsForJob(jobId: string): void {
  forgetActions(jobId);
  keepPlace(jobId, () => queryRun('DELETE FROM job_steps WHERE job_id = ?', [jobId]));
}

/** Steps that aren't listed keep their place, and ids of other jobs change nothing. */
export function reorderSteps(jobId: string, stepIds: string[]): void {
  keepPlace(jobId, () => {
    // The position in the list becomes the order: ['b', 'a'] gives b 0 and a 1. An unlisted step
    // that already has 1 then ties with a, and the older row comes first.
    stepIds.forEach((id, index) => {
      queryRun('UPDATE job_steps SET step_order = ? WHERE id = ? AND job_id = ?', [index, id, jobId]);
    });
  });
}

/** Makes a step ready to run again; what it wrote goes into its history. One that wrote nothing stays as it is. */
export function archiveStepHistory(id: string): void {
  const step = getStep(id);
  // An empty string counts as nothing written, too, and then the status isn't touched either.
  if (!step?.output) return;
  const run: StepRun = {
    output: step.output,
    status: step.status || 'completed',
    archivedAt: new Date().toISOString(),
  };
  // With 50 runs kept, the new one makes 51 and the slice drops the oldest from the front.
  const history = [...readList<StepRun>(step.history), run].slice(-MAX_HISTORY);
  // One statement moves the output, so it is never in both places or in neither.
  queryRun(`UPDATE job_steps SET history = ?, output = NULL, status = 'pending' WHERE id = ?`, [
    JSON.stringify(history),
    id,
  ]);
}

/** Makes all steps of a job ready for its next run. */
export function resetSteps(jobId: string): void {
  // Archiving has to come first, because it records the status with which each step ended; after
  // the update below that would be 'pending' throughout.
  runTransaction(() => {
    for (const { id } of getStepsForJob(jobId)) archiveStepHistory(id);
    forgetActions(jobId);
    queryRun(
      `UPDATE job_steps SET status = 'pending' WHERE job_id = ? AND status NOT IN ('pending', 'todo')`,
      [jobId],
    );
  });
}

export function clearStepHistory(id: string): void {
  // The current output and status stay; only the earlier runs go.
  queryRun(`UPDATE job_steps SET history = '[]' WHERE id = ?`, [id]);
}
