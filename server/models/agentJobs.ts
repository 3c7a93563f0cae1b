import { bare } from '../shared/rules/agentId.ts';
import { getByWorkflowJob } from './appWorkflows.ts';
import { queryAll } from './db.ts';
import { getJob } from './job.ts';

interface Reference {
  agent: string | null;
  job_id: string;
  title: string | null;
}

/** The titles, each once, of the jobs that name an agent: the newest first, then those that do so in a step. */
export function findJobsOfAgent(agentId: string): string[] {
  const references = queryAll<Reference>(
    `SELECT agent, id AS job_id, title, 0 AS is_step, created_at FROM jobs
     UNION ALL
     SELECT job_steps.agent, job_steps.job_id, jobs.title, 1, NULL
       FROM job_steps LEFT JOIN jobs ON jobs.id = job_steps.job_id
     ORDER BY is_step, created_at DESC`,
  );
  return [...new Set(references.filter(({ agent }) => bare(agent) === agentId).map(nameOf))];
}

/** No list shows the workflow of a mini app: users know the app. */
function nameOf({ job_id: jobId, title }: Reference): string {
  const copy = getByWorkflowJob(jobId);
  const app = copy && getJob(copy.app_job_id);
  return app?.appMeta?.title || app?.title || title || jobId;
}
