import type { AppWorkflow, Job, StepRow } from '../shared/records/jobs.ts';
import { queryAll, queryGet, queryRun } from './db.ts';
import { createJob, getJob, shownTitle } from './job.ts';
import { countSteps, createStep, deleteStepsForJob } from './jobSteps.ts';

/** Names the steps of an app's own job, which have no row. */
export const DEFAULT_ALIAS = 'default';

/** The workflow copies that belong to a mini app, in its order. */
export function listForApp(appJobId: string): AppWorkflow[] {
  return queryAll<AppWorkflow>(
    'SELECT * FROM app_workflows WHERE app_job_id = ? ORDER BY sort, created_at, rowid',
    [appJobId],
  );
}

export function getByAlias(appJobId: string, alias: string): AppWorkflow | null {
  return queryGet<AppWorkflow>('SELECT * FROM app_workflows WHERE app_job_id = ? AND alias = ?', [
    appJobId,
    alias,
  ]);
}

export const aliasTaken = (appJobId: string, alias: string): boolean => getByAlias(appJobId, alias) !== null;

export function getByWorkflowJob(workflowJobId: string): AppWorkflow | null {
  return queryGet<AppWorkflow>('SELECT * FROM app_workflows WHERE workflow_job_id = ?', [workflowJobId]);
}

/** A workflow copy works in the folder of the mini app that it belongs to, any other job in its own. */
export function resolveAppDataJobId(jobId: string): string {
  return getByWorkflowJob(jobId)?.app_job_id ?? jobId;
}

/** The job that has to be started: a mini app may be only a shell around its workflows, of which the first one is meant. */
export function jobToStart(jobId: string): string {
  const isShell = getJob(jobId)?.appMeta?.container === true && countSteps(jobId) === 0;
  return (isShell && listForApp(jobId)[0]?.workflow_job_id) || jobId;
}

/** Under which title users know a job. No list shows the workflow of a mini app: of that they know the app. */
export function titleForUsers(jobId: string): string {
  const job = getJob(resolveAppDataJobId(jobId));
  return job ? shownTitle(job) : '';
}

/** Fails for an alias that the app has already, and for a copy that belongs to an app. */
export function attach(
  appJobId: string,
  workflowJobId: string,
  alias: string,
  sourceJobId: string | null = null,
  sort = 0,
): void {
  queryRun(
    `INSERT INTO app_workflows (app_job_id, workflow_job_id, alias, source_job_id, sort) VALUES (?, ?, ?, ?, ?)`,
    [appJobId, workflowJobId, alias, sourceJobId || null, sort],
  );
}

/** Answers what was taken away; the copies stay, for the caller to delete. */
export function detach(appJobId: string, alias: string): AppWorkflow | null {
  const attached = getByAlias(appJobId, alias);
  queryRun('DELETE FROM app_workflows WHERE app_job_id = ? AND alias = ?', [appJobId, alias]);
  return attached;
}

export function detachAll(appJobId: string): AppWorkflow[] {
  const attached = listForApp(appJobId);
  queryRun('DELETE FROM app_workflows WHERE app_job_id = ?', [appJobId]);
  return attached;
}

type Source = Pick<Job, 'title'> & Partial<Pick<Job, 'description' | 'plandeck_id' | 'agent'>>;
type SourceStep = Pick<StepRow, 'title'> & Partial<Omit<StepRow, 'history'>>;

/** Makes a job of its own out of another one as it is now, without its schedule and its runs. */
export function cloneJobAsCopy(
  { title, description, plandeck_id, agent }: Source,
  steps: SourceStep[],
): string {
  const { id } = createJob({ title, description, plandeckId: plandeck_id, agent });
  copySteps(id, steps);
  return id;
}

export function syncCopyFromSource(copyJobId: string, steps: SourceStep[]): void {
  deleteStepsForJob(copyJobId);
  copySteps(copyJobId, steps);
}

function copySteps(jobId: string, steps: SourceStep[]): void {
  for (const [position, step] of steps.entries()) {
    createStep({
      jobId,
      stepType: step.step_type,
      title: step.title,
      description: step.description,
      agent: step.agent,
      plandeckId: step.plandeck_id,
      stepOrder: step.step_order ?? position,
      nodeId: step.node_id,
      transitions: step.transitions,
    });
  }
}
