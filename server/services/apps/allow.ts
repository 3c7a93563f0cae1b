import { updateJob } from '../../models/job.ts';
import type { AppGrants } from '../../shared/records/appPermissions.ts';
import type { Job } from '../../shared/records/jobs.ts';
import { changeApp, publishedApp } from './authoring/line.ts';
import { externalBinding } from './declaration/index.ts';
import { normalizeRuntime } from './manifest/index.ts';
import {
  effectiveGrants,
  listWebPermissions,
  mergeDeclaredGrants,
  placesOfFolders,
  updateWebPermission,
} from './permissions/index.ts';
import { permissionsChanged } from './programs/index.ts';

/** Keeps what the user allows or forbids, within what the app asks for. */
export const allow = (appId: string, grant: unknown) => change(appId, job => mergeDeclaredGrants(job, grant));

/** What a web page of the app may do, or has to ask for each time. */
export const setWebPermission = (appId: string, permission: unknown, mode: unknown) =>
  change(appId, job => updateWebPermission(job, permission, mode));

export const webPermissions = (job: Job) => ({
  permissions: listWebPermissions(job),
  granted: effectiveGrants(job),
  places: { ...placesOfFolders(job.appMeta?.permissions ?? {}), ...placesOf(job) },
});

/** Where the outside resources of the app are, by their ids: whoever allows one has to know. */
function placesOf(job: Job): Record<string, string> {
  const external = normalizeRuntime(job.appMeta?.runtime)?.external ?? [];
  return Object.fromEntries(
    external.map(resource => {
      const place = externalBinding(job, resource) ?? '';
      // An address may carry a password or a key.
      const url = resource.kind === 'api' ? URL.parse(place) : null;
      return [resource.id, url ? url.origin + url.pathname.replace(/\/$/, '') : place];
    }),
  );
}

const change = (appId: string, decide: (job: Job) => AppGrants) =>
  changeApp(appId, async () => {
    const job = publishedApp(appId);
    updateJob(appId, { appMeta: { ...job.appMeta, granted: decide(job) } });
    await permissionsChanged(publishedApp(appId));
    return webPermissions(publishedApp(appId));
  });
