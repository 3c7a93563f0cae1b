import { listForApp } from '../../../models/appWorkflows.ts';
import { getJob } from '../../../models/job.ts';
import { getStepsForJob } from '../../../models/jobSteps.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { bare } from '../../../shared/rules/agentId.ts';
import { listOf, loadRuntime } from '../../../storage/settings/index.ts';
import { resolveStepAgent } from '../../workflow/index.ts';
import { effectiveGrants } from './effective.ts';
import { denied } from './refusals.ts';

/** Whoever works in the app: on its own steps, on those of its workflow copies, or in its crew. */
function containerAgentIds(job: Job): string[] {
  const copies = listForApp(job.id).flatMap(copy => getJob(copy.workflow_job_id) ?? []);
  const workers = [job, ...copies].flatMap(each =>
    getStepsForJob(each.id).map(step => resolveStepAgent(step, each)),
  );
  const ids = [job.agent, ...workers, ...crewOf(job)].map(bare);
  return [...new Set(ids.filter(Boolean))];
}

/** The app also works when the settings can't be read. */
function crewOf({ crew_id: crewId }: Job): unknown[] {
  if (!crewId) return [];
  try {
    const crew = listOf(loadRuntime().crews).find(({ id }) => id === crewId);
    return [...(crew?.agentIds ?? []), ...(crew?.tasks ?? []).map(task => task.agentId)];
  } catch {
    return [];
  }
}

/** The bare id of an agent with whom the app may speak. */
export function checkAgent(job: Job, agentId: unknown): string {
  const id = bare(agentId);
  const allowed = effectiveGrants(job).agents ?? containerAgentIds(job);
  if (allowed !== '*' && !allowed.includes(id)) throw denied('agent', { id });
  return id;
}
