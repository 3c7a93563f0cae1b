/*
 * Turns jobs into published apps and back, changes how they present themselves, pauses and deletes
 * them. Each exported operation does its work inside `changeApp` under the app's id and reads the
 * job afresh there, so it takes no record from its caller. Taking an app away ends its programs
 * first and touches the database only when that has succeeded, so a failure leaves the app
 * published.
 */
import { updated } from '../../events/apps.ts';
import { broadcast } from '../../events/sse.ts';
import { detachAll } from '../../models/appWorkflows.ts';
import { runTransaction } from '../../models/db.ts';
import { noteDeletedApp } from '../../models/formerApps.ts';
import { appTitle, deleteJob, getJob, type JobFields, updateJob } from '../../models/job.ts';
import { keepAppNameOnMap } from '../../models/map/lastNames.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { AppMeta } from '../../shared/records/apps.ts';
import type { Job } from '../../shared/records/jobs.ts';
import { Refusal } from '../../shared/refusal.ts';
import { isSchedulePaused } from '../../shared/rules/schedules.ts';
import { credentialKeys, keepCredentials, valuesForPrograms } from './authoring/credentials.ts';
import { changeApp, publishedApp } from './authoring/line.ts';
import { endChatsOf } from './bridge/chat.ts';
import { readInputs, sharedKey } from './manifest/index.ts';
import { renewPrograms, stop } from './programs/index.ts';
import { refusal } from './refusals.ts';
import { invalidate } from './verification/index.ts';
import { isRunning, workflowsOf } from './workflows/index.ts';

type PublishSettings = Record<string, unknown>;

const MANUAL = { type: 'one-time' };

/** Makes an app of a job, or changes how the app presents itself. */
export const publish = (jobId: string, settings: PublishSettings): Promise<void> =>
  changeApp(jobId, async () => {
    // The job needn't be published yet. Members that the settings don't cover, such as `runtime`
    // or `paused`, survive through the spread below.
    const stored: AppMeta = anyJob(jobId).appMeta ?? {};
    const key = sharedKey(settings.inputs);
    if (key) throw refusal('inputKeyShared', { params: { key } });
    // A setting that is left out becomes '', not the stored value, so callers have to send the
    // full set each time.
    const text = (name: string) => String(settings[name] ?? '');
    // Which inputs are credentials is read from the stored app, not from the settings that came
    // in.
    const keys = credentialKeys(stored);
    const appMeta: AppMeta = {
      ...stored,
      published: true,
      title: text('title').trim(),
      icon: text('icon'),
      tagline: text('tagline'),
      themeColor: text('themeColor'),
      buttonText: text('buttonText'),
      inputs: keepCredentials(readInputs(settings.inputs), stored.inputs ?? [], keys, keys),
    };
    updateJob(jobId, { appMeta });
    invalidate(jobId, 'publish_settings_changed');
    // Programs are renewed only when the values meant for them differ. The job is read again, as
    // the renewal has to see the meta just stored.
    if (valuesForPrograms(stored) !== valuesForPrograms(appMeta)) renewPrograms(anyJob(jobId));
    updated(jobId);
  });

/** Makes a plain job of an app again. Its files and its workflow copies stay; a pause doesn't end in silence. */
export const unpublish = (jobId: string): Promise<void> =>
  changeApp(jobId, async () => {
    await endPrograms(anyJob(jobId), 'unpublishFailed');
    // The `paused` flag goes with `appMeta`. A paused app's job therefore becomes one-time, or its
    // schedule would start runs again as soon as the app is gone.
    takeApp(anyJob(jobId), isSchedulePaused(anyJob(jobId)) ? MANUAL : {});
    endChatsOf(jobId);
    updated(jobId);
  });

export const deleteApp = (appId: string): Promise<void> =>
  changeApp(appId, async () => {
    // Checked before the programs are ended, so that a refused deletion leaves them up.
    refuseWhileRunning(publishedApp(appId));
    await endPrograms(publishedApp(appId), 'deleteFailed');
    // One may have been started while the programs ended.
    refuseWhileRunning(publishedApp(appId));
    // A container goes together with its job; an app made from a workflow loses only what made it
    // an app.
    if (publishedApp(appId).appMeta?.container) deleteJob(appId);
    else leaveWorkflow(appId);
  });

/** The workflow that was published outlives its app, and starts nothing by itself, as nobody expects that of what was deleted. */
function leaveWorkflow(appId: string): void {
  // One transaction, so that a failing step doesn't leave the app in place with its copies gone.
  // The links come back from `detachAll`, and their job ids name the copies to delete.
  runTransaction(() => {
    for (const { workflow_job_id: copyId } of detachAll(appId)) deleteJob(copyId);
    takeApp(publishedApp(appId), MANUAL);
    broadcast('app_deleted', { appId });
  });
}

/** Leaves the plain job that was published. */
function takeApp(app: Job, changes: JobFields): void {
  keepAppNameOnMap(app.id, appTitle(app));
  noteDeletedApp(app.id);
  // Null drops all that publishing stored, the inputs with their values included. `changes` is
  // spread first, so it can't bring the meta back.
  updateJob(app.id, { ...changes, appMeta: null });
}

/** The schedule of a paused app starts no runs. */
export const pauseApp = (appId: string, paused: boolean): Promise<void> =>
  changeApp(appId, async () => {
    updateJob(appId, { appMeta: { ...publishedApp(appId).appMeta, paused } });
  });

function anyJob(id: string): Job {
  const job = getJob(id);
  if (!job) throw new Refusal(404, 'Job not found');
  return job;
}

/**
 * Gives a failed stop the reason of the operation that asked for it, as a 500. Since it throws,
 * the caller goes no further.
 */
async function endPrograms(job: Job, why: 'unpublishFailed' | 'deleteFailed'): Promise<void> {
  try {
    await stop(job);
  } catch (error) {
    throw refusal(why, { status: 500, params: { message: messageOf(error) } });
  }
}

function refuseWhileRunning(app: Job): void {
  // The app's own job counts as well as those of its workflows; one running job is enough to
  // refuse.
  const jobs = [app, ...workflowsOf(app).map(({ jobId }) => getJob(jobId))];
  if (jobs.some(isRunning)) throw refusal('runInProgress', { status: 409 });
}
