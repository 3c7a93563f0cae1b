/*
 * Gathers what an app works with, starting from its job: the steps, the linked workflow copies,
 * the agents, the cards and a crew. collectReferences puts the app before its copies in one list
 * and reads the rest off that list, so what the app itself names comes first in the results.
 */
import { join } from 'node:path';
import { listForApp } from '../../../models/appWorkflows.ts';
import { getJob } from '../../../models/job.ts';
import { getStepsForJob } from '../../../models/jobSteps.ts';
import type { Job, JobStep } from '../../../shared/records/jobs.ts';
import type { CrewDefinition } from '../../../shared/records/runtime.ts';
import { bare } from '../../../shared/rules/agentId.ts';
import { workspaceDir } from '../../../storage/appWorkspace.ts';
import { listOf, loadRuntime } from '../../../storage/settings/index.ts';
import { normalizeUi } from '../manifest/index.ts';
import { agentsOfPage } from './pageAgents.ts';

/** A job with its steps. */
export interface Workflow {
  job: Job;
  steps: JobStep[];
}

/** The definitions that an app works with. */
export interface AppReferences extends Workflow {
  copies: (Workflow & { alias: string; sort: number })[];
  agentIds: string[];
  plandeckIds: string[];
  crew: CrewDefinition | null;
}

export function collectReferences(app: Job): AppReferences {
  const own = workflowOf(app);
  // A link whose job isn't found gives an empty array, which flatMap drops, so no copy stands here
  // without a job.
  const copies = listForApp(app.id).flatMap(({ alias, sort, workflow_job_id: id }) => {
    const job = getJob(id);
    return job ? [{ alias, sort, ...workflowOf(job) }] : [];
  });
  const all = [own, ...copies];
  const crews = all.map(({ job }) => findCrew(job.crew_id));
  // `crews` follows the order of `all`, with null where no crew was found, so `index` pairs a
  // workflow with its own crew, and a missing one adds no agents.
  const agents = all.flatMap(({ job, steps }, index) => {
    const { agentIds = [], tasks = [] } = crews[index] ?? {};
    const ofCrew = [...agentIds, ...tasks.map(({ agentId }) => agentId)];
    return [job.agent, ...steps.map(({ agent }) => agent), ...ofCrew];
  });
  const cards = all.flatMap(({ job, steps }) => [job, ...steps].map(({ plandeck_id }) => plandeck_id));
  // Just the first crew found is handed on, while agentIds also holds the agents of the others.
  // `bare` runs before `unique`, so that forms of an id which it makes equal count once.
  return {
    ...own,
    copies,
    agentIds: unique([...agents, ...agentsOfInterface(app)].map(bare)),
    plandeckIds: unique(cards),
    crew: crews.find(crew => crew !== null) ?? null,
  };
}

/** Those with whom the user speaks in the app: its page names them, or what it asks for. */
function agentsOfInterface({ id, appMeta }: Job): string[] {
  const asked = appMeta?.permissions?.agents;
  const ofPage =
    normalizeUi(appMeta?.ui, null)?.type === 'composed' ? agentsOfPage(join(workspaceDir(id), 'ui')) : [];
  return [...ofPage, ...(Array.isArray(asked) ? asked : [])];
}

const workflowOf = (job: Job): Workflow => ({ job, steps: getStepsForJob(job.id) });

const findCrew = (id: string | null | undefined): CrewDefinition | null =>
  (id && listOf(loadRuntime().crews).find(crew => crew.id === id)) || null;

const unique = (ids: (string | null | undefined)[]): string[] => [
  ...new Set(ids.filter((id): id is string => Boolean(id))),
];
