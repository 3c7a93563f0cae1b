/*
 * Builds the text members of a package from the references of an app: the job with its steps,
 * copied workflows, plandecks, personas and the crew. Everything passes through the rewrites on
 * its way, either as plain text or as a record that is then written as JSON. Nothing is written to
 * disk here; the members are returned for the archive.
 */
import type { ArchiveMember } from '../../../../shared/archives/index.ts';
import type { Job, JobStep } from '../../../../shared/records/jobs.ts';
import { getPlandeckMd } from '../../../../storage/plandecks/index.ts';
import { portableSteps } from '../../workflows/index.ts';
import type { AppReferences } from '../references.ts';
import { readPersona } from '../texts.ts';
import { applyRewrites, type Rewrites, rewriteRecord } from './rewrites.ts';

/** The definitions of an app as packages hold them. */
export function definitionsOf(
  references: AppReferences,
  { paths, secrets }: Rewrites,
  personaOf = readPersona,
): ArchiveMember[] {
  const { job, steps, copies, plandeckIds, agentIds, crew } = references;
  const all = [...paths, ...secrets];
  const text = (value: string) => applyRewrites(value, all);
  // Elsewhere the steps have other ids, by which a review may say where it leads.
  const packed = (list: JobStep[]) =>
    portableSteps(list).map(step => ({ ...step, description: text(step.description) || null }));
  // Records have only their secrets replaced. Paths are replaced where a value goes through text
  // first, as the descriptions of steps do.
  const record = (path: string, value: object) => ({
    path,
    text: JSON.stringify(rewriteRecord(value, secrets), null, 2),
  });
  return [
    record('job.json', { job: packedJob(job), steps: packed(steps) }),
    ...copies.map(({ alias, job: { title, description, agent, plandeck_id }, steps }) => {
      const copy = {
        title,
        description: description ?? '',
        agent: agent || null,
        plandeckId: plandeck_id || null,
      };
      // The file is named by the alias, and the job in it carries no id.
      return record(`workflows/${alias}.json`, { job: copy, steps: packed(steps) });
    }),
    ...plandeckIds.flatMap(id => {
      const markdown = getPlandeckMd(id);
      // A plandeck without content is left out.
      return markdown ? [{ path: `plandecks/${id}.md`, text: text(markdown) }] : [];
    }),
    ...agentIds.flatMap(id => {
      const persona = personaOf(id);
      // Only null means that there is no persona; an empty one still gets its file.
      return persona === null ? [] : [{ path: `agents/${id}.md`, text: text(persona) }];
    }),
    ...(crew ? [record('crew.json', crew)] : []),
  ];
}

/**
 * Fields are picked by name, so a new field of Job stays out until it is added here. Empty values
 * become null, except the description, which becomes an empty text.
 */
const packedJob = (job: Job) => ({
  id: job.id,
  title: job.title,
  description: job.description ?? '',
  type: job.type,
  agent: job.agent || null,
  plandeckId: job.plandeck_id || null,
  crewId: job.crew_id || null,
  scheduleType: job.schedule_type || null,
  scheduleDays: job.schedule_days || null,
  scheduleTimes: job.schedule_times || null,
});
