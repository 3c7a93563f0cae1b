/*
 * Lists, adds, removes and renews the workflows of an app. Each operation runs inside changeApp;
 * the three that change something first compare the caller's expected revision, then write within
 * a transaction, and end in announce. The revision that announce returns is what a caller can pass
 * as expected in its next change.
 */
import { updated } from '../../events/apps.ts';
import { detach, getByAlias } from '../../models/appWorkflows.ts';
import { runTransaction } from '../../models/db.ts';
import { deleteJob, getJob } from '../../models/job.ts';
import { getStepsForJob } from '../../models/jobSteps.ts';
import { changeApp, publishedApp } from './authoring/line.ts';
import { assertAuthoringRevision } from './authoring/save.ts';
import { authoringRevision, readBack } from './authoring/view.ts';
import { refusal } from './refusals.ts';
import { invalidate } from './verification/index.ts';
import { attachWorkflow, isRunning, portableSteps, replaceSteps, workflowsOf } from './workflows/index.ts';

/** The workflows of an app with all their steps, and how each of them stands. */
export const listWorkflows = (appId: string) =>
  changeApp(appId, async () => {
    const app = publishedApp(appId);
    // Paired with the view's workflows by index below, so both lists have to keep the same order
    // and length.
    const jobIds = workflowsOf(app).map(({ jobId }) => jobId);
    const { view, revision } = await readBack(app);
    const workflows = view.workflows.map((workflow, index) => {
      const jobId = jobIds[index]!;
      const job = getJob(jobId);
      const last = job?.lastExecution;
      const lastExecution = last && {
        status: last.status,
        started_at: last.started_at,
        completed_at: last.completed_at,
      };
      return { ...workflow, jobId, status: job?.status ?? 'idle', lastExecution: lastExecution ?? null };
    });
    return { authoringRevision: revision, workflows };
  });

interface WorkflowWish {
  jobId?: unknown;
  alias?: unknown;
  expectedRevision?: unknown;
}

/** Gives the app a copy of a job. */
export const addWorkflow = (appId: string, { jobId, alias, expectedRevision }: WorkflowWish) =>
  changeApp(appId, async () => {
    // Awaited before the transaction, so a caller with an outdated revision changes nothing.
    await assertAuthoringRevision(publishedApp(appId), expectedRevision);
    const attached = runTransaction(() => attachWorkflow(appId, jobId, alias));
    return { alias: attached.alias, authoringRevision: await announce(appId, 'workflow_attached') };
  });

export const removeWorkflow = (appId: string, alias: string, expectedRevision?: unknown) =>
  changeApp(appId, async () => {
    // Runs twice: first to refuse early, then again after the await, during which a run may have
    // started or the workflow may have gone. Nothing is awaited between the second check and the
    // transaction.
    const check = () => {
      const app = publishedApp(appId);
      const all = workflowsOf(app);
      const workflow = all.find(entry => entry.alias === alias);
      if (!workflow) throw refusal('workflowNotFound', { status: 404 });
      // This workflow's job is the app itself, so deleteJob would delete the app along with it.
      if (workflow.jobId === appId) throw refusal('workflowDefaultUndetachable');
      // An app without a page must keep at least one workflow; one with a page may lose its last.
      if (!app.appMeta?.ui && all.length <= 1) throw refusal('workflowLastOne');
      refuseRunning(workflow.jobId);
      return workflow;
    };
    check();
    await assertAuthoringRevision(publishedApp(appId), expectedRevision);
    const { jobId } = check();
    // Both or neither, so that no link is left to a deleted job and no copy without its link.
    runTransaction(() => {
      detach(appId, alias);
      deleteJob(jobId);
    });
    return announce(appId, 'workflow_detached');
  });

/** Makes a copy what its source is now. */
export const renewWorkflow = (appId: string, alias: string, expectedRevision?: unknown) =>
  changeApp(appId, async () => {
    // Also runs twice. The steps written are those of the second reading, so a change to the
    // source during the await is included.
    const check = () => {
      const copy = getByAlias(publishedApp(appId).id, alias);
      if (!copy) throw refusal('workflowNotFound', { status: 404 });
      if (!copy.source_job_id) throw refusal('workflowSyncNoSource');
      const steps = getStepsForJob(copy.source_job_id);
      // A source without steps counts as gone; copying it would empty the workflow.
      if (steps.length === 0) throw refusal('workflowSyncSourceGone');
      refuseRunning(copy.workflow_job_id);
      return { jobId: copy.workflow_job_id, steps };
    };
    check();
    await assertAuthoringRevision(publishedApp(appId), expectedRevision);
    const { jobId, steps } = check();
    runTransaction(() => replaceSteps(jobId, portableSteps(steps)));
    return announce(appId, 'workflow_synced');
  });

/**
 * Replacing steps or deleting the job under a running workflow would pull them away from that run,
 * hence a conflict with status 409.
 */
function refuseRunning(jobId: string): void {
  if (isRunning(getJob(jobId))) throw refusal('runInProgress', { status: 409 });
}

/**
 * The app is read again, so the revision describes the state after the change. Listeners are told
 * last, when invalidation is done and the revision is known.
 */
async function announce(appId: string, reason: string): Promise<string> {
  invalidate(appId, reason);
  const revision = await authoringRevision(publishedApp(appId));
  updated(appId);
  return revision;
}
