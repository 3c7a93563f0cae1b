import { updateJob } from '../../models/job.ts';
import type { AppGrants } from '../../shared/records/appPermissions.ts';
import type { Job } from '../../shared/records/jobs.ts';
import { changeApp, publishedApp } from './authoring/line.ts';
import {
  effectiveGrants,
  listWebPermissions,
  mergeDeclaredGrants,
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
});

const change = (appId: string, decide: (job: Job) => AppGrants) =>
  changeApp(appId, async () => {
    const job = publishedApp(appId);
    updateJob(appId, { appMeta: { ...job.appMeta, granted: decide(job) } });
    await permissionsChanged(publishedApp(appId));
    return webPermissions(publishedApp(appId));
  });
