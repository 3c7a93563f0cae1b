import type { Job } from '../../../shared/records/jobs.ts';
import { refusal } from '../refusals.ts';
import { resolveWorkflowJob, workflowsOf } from '../workflows/index.ts';

/** Whether the app is a shell that nobody has given a workflow yet. */
export const isEmpty = (app: Job): boolean =>
  app.appMeta?.container === true && workflowsOf(app).length === 0;

/** The job that runs under a name. */
export function targetOf(app: Job, alias: unknown): Job {
  const job = resolveWorkflowJob(app, alias ? String(alias) : null);
  if (!job) throw refusal('workflowNotFound', { status: 404 });
  return job;
}
