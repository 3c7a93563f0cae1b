import { bare } from '../shared/rules/agentId.ts';
import { queryAll } from './db.ts';

/** The titles, each once, of the jobs that name an agent: the newest first, then those that do so in a step. */
export function findJobsOfAgent(agentId: string): string[] {
  const references = queryAll<{ agent: string | null; job_id: string; title: string | null }>(
    `SELECT agent, id AS job_id, title, 0 AS is_step, created_at FROM jobs
     UNION ALL
     SELECT job_steps.agent, job_steps.job_id, jobs.title, 1, NULL
       FROM job_steps LEFT JOIN jobs ON jobs.id = job_steps.job_id
     ORDER BY is_step, created_at DESC`,
  );
  const names = references.filter(({ agent }) => bare(agent) === agentId).map(job => job.title || job.job_id);
  return [...new Set(names)];
}
