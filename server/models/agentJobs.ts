import { bare } from '../shared/rules/agentId.ts';
import { titleForUsers } from './appWorkflows.ts';
import { queryAll } from './db.ts';

/** The titles, each once, of the jobs that name an agent: the newest first, then those that do so in a step. */
export function findJobsOfAgent(agentId: string): string[] {
  const references = queryAll<{ agent: string | null; job_id: string }>(
    `SELECT agent, id AS job_id, 0 AS is_step, created_at FROM jobs
     UNION ALL
     SELECT agent, job_id, 1, NULL FROM job_steps
     ORDER BY is_step, created_at DESC`,
  );
  const named = references.filter(({ agent }) => bare(agent) === agentId);
  return [...new Set(named.map(({ job_id }) => titleForUsers(job_id) || job_id))];
}
