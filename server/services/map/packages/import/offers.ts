/*
 * Lists what this workbench can offer in place of the capabilities and knowledge a package names.
 * Both functions bring rows of different origin into one shape of id, name and kind, and the
 * preview of an import shows them as choices. Nothing is stored between calls, so each call reads
 * the present state.
 */
import { getByWorkflowJob } from '../../../../models/appWorkflows.ts';
import { listHooks } from '../../../../models/hooks.ts';
import { getAllJobs, shownTitle } from '../../../../models/job.ts';
import { listLibraryRows } from '../../../../models/libraries.ts';
import type { MapDataRef, MountType } from '../../../../shared/records/map.ts';
import type { BindingTarget } from '../../../../shared/records/mapPackages.ts';
import { wiringOf } from '../../../../shared/rules/triggers.ts';
import { agentIds, parseAgentMd } from '../../../../storage/personas/index.ts';
import { listDocs } from '../../../knowledge/index.ts';

/** What can work at the nodes of a business here. */
export function localCapabilities(): BindingTarget<MountType>[] {
  // The workflows of a mini app work there alone.
  const jobs = getAllJobs().filter(({ id }) => !getByWorkflowJob(id));
  // Agents come in the order of their ids. One whose description can't be parsed is left out, and
  // one without a name shows its id.
  const agents = agentIds()
    .sort()
    .flatMap(id => {
      const persona = parseAgentMd(id);
      return persona ? [{ id, name: String(persona.name ?? id), kind: 'agent' as const }] : [];
    });
  // Workflows and apps come first, then agents, then hooks in reverse of the listed order. A job
  // counts as an app once its appMeta says published. Hooks for which wiringOf finds something are
  // not offered.
  return [
    ...jobs.map(job => ({
      id: job.id,
      name: shownTitle(job),
      kind: job.appMeta?.published ? ('app' as const) : ('workflow' as const),
    })),
    ...agents,
    ...listHooks()
      .filter(hook => !wiringOf(hook))
      .toReversed()
      .map(({ id, description }) => ({ id, name: description, kind: 'hook' as const })),
  ];
}

/** What its nodes can know here. */
export async function localDataRefs(): Promise<BindingTarget<MapDataRef['kind']>[]> {
  // Each kind is sorted by itself, so libraries stay ahead of documents whatever their names.
  const libraries = listLibraryRows().sort((a, b) => a.name.localeCompare(b.name));
  const documents = (await listDocs()).sort((a, b) => a.title.localeCompare(b.title));
  return [
    ...libraries.map(({ id, name }) => ({ id, name, kind: 'library' as const })),
    ...documents.map(({ id, title }) => ({ id, name: title, kind: 'kb' as const })),
  ];
}
