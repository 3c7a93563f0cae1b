import { getAllJobs } from '../../../models/job.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { leadsInto } from '../../../storage/places.ts';
import { externalBinding } from '../declaration/index.ts';
import { normalizeRuntime } from '../manifest/index.ts';

/** Whether a path leads to a project of the user that holds programs of an app. */
export const leadsToProject = (path: string): boolean => leadsInto(path, ...getAllJobs().flatMap(projectsOf));

/** The projects from which an app starts programs; it may use others for their files alone. */
function projectsOf(job: Job): string[] {
  const runtime = normalizeRuntime(job.appMeta?.runtime);
  const started = (runtime?.processes ?? []).flatMap(({ packages }) =>
    Object.values(packages ?? {}).map(declared => declared?.external),
  );
  return (runtime?.external ?? [])
    .filter(({ id, kind }) => kind === 'project' && started.includes(id))
    .flatMap(project => externalBinding(job, project) ?? []);
}
