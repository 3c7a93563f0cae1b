import { queryGet } from './db.ts';

/** A workflow copy works in the folder of the mini app that it belongs to, any other job in its own. */
export function resolveAppDataJobId(jobId: string): string {
  const owner = queryGet<{ app_job_id: string }>(
    'SELECT app_job_id FROM app_workflows WHERE workflow_job_id = ?',
    [jobId],
  );
  return owner?.app_job_id ?? jobId;
}
