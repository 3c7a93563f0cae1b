/*
 * Turns stored jobs into the records that describe apps. `appPayload` combines the job's own
 * `appMeta`, its latest verification result and its effective grants, and `listApps` does this for
 * the jobs that pass `isPublished`. Revisions are added only on request, because they mean hashing
 * the app's folders through `slowDisk`.
 */
import { generationOf } from '../../models/formerApps.ts';
import { getAllJobs } from '../../models/job.ts';
import type { AppRecord } from '../../shared/records/apps.ts';
import type { Job } from '../../shared/records/jobs.ts';
import { workspaceDir } from '../../storage/appWorkspace.ts';
import { shownInputs } from './authoring/credentials.ts';
import { isPublished } from './authoring/line.ts';
import { publishTexts } from './authoring/view.ts';
import { externalBinding } from './declaration/index.ts';
import { slowDisk } from './disk/index.ts';
import { normalizeRuntime, normalizeUi } from './manifest/index.ts';
import { effectiveGrants } from './permissions/index.ts';
import { contentRevision, latest } from './verification/index.ts';
import { workflowsOf } from './workflows/index.ts';

/**
 * Keeps the order of `getAllJobs`. One app that can't be described makes the whole list fail.
 */
export const listApps = (): Promise<AppRecord[]> =>
  Promise.all(
    getAllJobs()
      .filter(isPublished)
      .map(job => appPayload(job)),
  );

/**
 * Without a revision the three revision fields are absent, not undefined. The folder hashes are
 * awaited one after the other.
 */
export async function appPayload(job: Job, options: { contentRevision?: boolean } = {}): Promise<AppRecord> {
  const meta = job.appMeta ?? {};
  const result = await latest(job.id);
  const runtime = normalizeRuntime(meta.runtime);
  const granted = effectiveGrants(job);
  // A result that isn't stale lends its revision and spares the hashing; a stale one, or none, has
  // it worked out anew.
  const revision = options.contentRevision
    ? (!result?.stale && result?.contentRevision) || (await contentRevision(job))
    : undefined;
  // Entries without a text as `id` are dropped, since the id is what gets compared with the
  // declared and granted lists below.
  const external = (runtime?.external ?? []).filter(resource => typeof resource?.id === 'string');
  // May be anything that the manifest held, hence the array check before `includes`.
  const asked = meta.permissions?.runtimeExternal;
  return {
    id: job.id,
    generation: generationOf(job.id),
    title: meta.title || job.title,
    description: job.description ?? '',
    type: job.type,
    workflow: meta.container ? null : job.title,
    paused: Boolean(meta.paused),
    app: publishTexts(job),
    inputs: shownInputs(job),
    ui: normalizeUi(meta.ui, meta.runtime),
    runtime,
    ...(revision && {
      contentRevision: revision,
      pageRevision: await slowDisk.hashFolders(workspaceDir(job.id), ['ui', 'ui-vendor']),
      programsRevision: await slowDisk.hashFolders(workspaceDir(job.id), ['runtime']),
    }),
    verificationDeclaration: meta.verification ?? null,
    verification: result && {
      ready: result.ready === true,
      localReady: result.localReady === true,
      stale: result.stale === true,
      status: result.status,
      reason: result.staleReason ?? result.reason ?? null,
    },
    granted,
    externalResources: external.map(resource => ({
      id: resource.id,
      kind: resource.kind,
      declared: Array.isArray(asked) && asked.includes(resource.id),
      granted: granted.runtimeExternal.includes(resource.id),
      bound: externalBinding(job, resource) !== null,
    })),
    permissions: meta.permissions ?? null,
    workflows: workflowsOf(job).map(({ alias, title, isDefault }) => ({ alias, title, isDefault })),
  };
}
