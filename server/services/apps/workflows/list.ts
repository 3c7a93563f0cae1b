import { DEFAULT_ALIAS, getByAlias, listForApp } from '../../../models/appWorkflows.ts';
import { getJob } from '../../../models/job.ts';
import { countSteps } from '../../../models/jobSteps.ts';
import type { Job } from '../../../shared/records/jobs.ts';

interface AppWorkflowRef {
  alias: string;
  /** The job that runs it. */
  jobId: string;
  title: string;
  /** What it was copied from. */
  sourceJobId: string | null;
  /** The first of the list runs when nobody names one. */
  isDefault: boolean;
}

/** The app's own steps first, if it has any. */
export function workflowsOf(app: Job): AppWorkflowRef[] {
  const own = { alias: DEFAULT_ALIAS, jobId: app.id, title: app.title, sourceJobId: null };
  const copies = listForApp(app.id).map(({ alias, workflow_job_id: jobId, source_job_id: sourceJobId }) => ({
    alias,
    jobId,
    title: getJob(jobId)?.title ?? alias,
    sourceJobId,
  }));
  const all = countSteps(app.id) > 0 ? [own, ...copies] : copies;
  return all.map((workflow, index) => ({ ...workflow, isDefault: index === 0 }));
}

export const aliasesOf = (app: Job): string[] => workflowsOf(app).map(({ alias }) => alias);

/**
 * The job that runs under a name; null when there is none. "default", or no name, is always the first one, whatever a
 * copy may be called.
 */
export function resolveWorkflowJob(app: Job, alias?: string | null): Job | null {
  if (alias && alias !== DEFAULT_ALIAS) {
    const copy = getByAlias(app.id, alias);
    return copy && getJob(copy.workflow_job_id);
  }
  const [first] = workflowsOf(app);
  if (first) return getJob(first.jobId);
  // An app without steps still works with its own agent; a container is only a shell.
  return app.appMeta?.container === true ? null : app;
}

export const isRunning = (job: Pick<Job, 'status'> | null): boolean =>
  job?.status === 'in-progress' || job?.status === 'running';
