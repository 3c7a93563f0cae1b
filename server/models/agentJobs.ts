import { bare } from '../shared/agentId.ts';
import { queryAll } from './db.ts';

/** The titles of the jobs that name an agent, themselves or in one of their steps; each once. */
export function findJobsOfAgent(agentId: string): string[] {
  const references = queryAll<{ agent: string | null; job_id: string; title: string | null }>(
    `SELECT agent, id AS job_id, title FROM jobs
     UNION ALL
     SELECT job_steps.agent, job_steps.job_id, jobs.title FROM job_steps LEFT JOIN jobs ON jobs.id = job_steps.job_id`,
  );
  const names = references.filter(({ agent }) => bare(agent) === agentId).map(job => job.title || job.job_id);
  return [...new Set(names)];
}
