/*
 * Writes an app from a package into the job tables: one job for the app, one for each of its
 * workflows, and the steps of both. storeApp creates or updates the app's job, then hands over to
 * storeSteps and storeWorkflows, which uses storeSteps again for its own jobs. On the way, ids
 * maps the package's agents and cards to those installed here, and descriptions pass through the
 * package's reconcile.
 */
import { randomUUID } from 'node:crypto';
import { attach, detachAll } from '../../../../models/appWorkflows.ts';
import { createJob, deleteJob, type JobFields, updateJob } from '../../../../models/job.ts';
import { createStep, deleteStepsForJob } from '../../../../models/jobSteps.ts';
import { isRecord } from '../../../../shared/isRecord.ts';
import type { AppMeta } from '../../../../shared/records/apps.ts';
import { workflowTitleOfCopy } from './appMeta.ts';
import type { InstalledIds } from './definitions.ts';
import type { AppPackage } from './package.ts';

interface StoredApp {
  id: string;
  /** It takes the place of one that is here. */
  isOverwrite: boolean;
  appMeta: AppMeta;
  crewId: string | null;
}

/** Stores the app with its steps and workflows. Call it in the transaction of whatever belongs to it. */
export function storeApp(source: AppPackage, app: StoredApp, ids: InstalledIds): void {
  const { id, isOverwrite, appMeta, crewId } = app;
  const { job, manifest } = source;
  const title = textOf(job.title) || appMeta.title || 'app';
  // An id other than the manifest's means that the app is stored as a copy; its title is then
  // adapted, unless its appMeta has a container.
  const isCopy = id !== manifest.app.id;
  const fields = {
    title: isCopy && !appMeta.container ? workflowTitleOfCopy(title) : title,
    description: source.reconcile(textOf(job.description)),
    type: textOf(job.type) || 'one-time',
    // An absent member would keep what the app had before.
    agent: ids.agent(job.agent) ?? '',
    plandeckId: ids.card(job.plandeckId) ?? '',
    crewId: crewId ?? '',
    ...scheduleOf(job),
    appMeta,
  };
  // Old steps have to go before storeSteps runs, since that only adds.
  if (isOverwrite) {
    updateJob(id, { ...fields, status: 'idle' });
    deleteStepsForJob(id);
  } else createJob({ id, ...fields });
  storeSteps(id, source.steps, source, ids);
  storeWorkflows(id, source, ids);
}

/** A workflow that was here keeps its runs. */
function storeWorkflows(appId: string, source: AppPackage, ids: InstalledIds): void {
  // Remembers which job stood behind each alias while detaching them all; the loop attaches the
  // ones it stores again.
  const known = new Map(detachAll(appId).map(copy => [copy.alias, copy.workflow_job_id]));
  for (const [position, { alias, title, sort }] of (source.manifest.workflows ?? []).entries()) {
    const packed = source.read('workflows', `${alias}.json`);
    if (!isRecord(packed)) continue;
    const copy = isRecord(packed.job) ? packed.job : {};
    const fields = {
      title: textOf(copy.title) || title || alias,
      description: source.reconcile(textOf(copy.description)),
      agent: ids.agent(copy.agent),
      plandeckId: ids.card(copy.plandeckId),
    };
    const copyId = known.get(alias) ?? randomUUID();
    // Deleting tells whether the alias was known and also spares its job from the removal below.
    // With a and b known and b and c packed, b is updated, c is created and the job of a is
    // deleted.
    if (known.delete(alias)) {
      const { agent, plandeckId } = fields;
      updateJob(copyId, { ...fields, agent: agent ?? '', plandeckId: plandeckId ?? '', status: 'idle' });
      deleteStepsForJob(copyId);
    } else createJob({ id: copyId, ...fields });
    storeSteps(copyId, packed.steps, source, ids);
    // A numeric sort wins, even 0; otherwise the place in the manifest's list counts.
    attach(appId, copyId, alias, null, typeof sort === 'number' ? sort : position);
  }
  for (const copyId of known.values()) deleteJob(copyId);
}

function storeSteps(jobId: string, steps: unknown, source: AppPackage, ids: InstalledIds): void {
  // Positions are counted after filtering, so in a list of null and one step, that step gets
  // position 0.
  for (const [position, step] of (Array.isArray(steps) ? steps.filter(isRecord) : []).entries()) {
    createStep({
      jobId,
      stepOrder: typeof step.stepOrder === 'number' ? step.stepOrder : position,
      stepType: textOf(step.stepType) || 'task',
      title: textOf(step.title),
      description: source.reconcile(textOf(step.description)),
      agent: ids.agent(step.agent),
      plandeckId: ids.card(step.plandeckId),
      transitions: textOf(step.transitions) || null,
      nodeId: textOf(step.nodeId) || null,
    });
  }
}

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

function scheduleOf({
  scheduleType,
  scheduleDays,
  scheduleTimes,
}: Record<string, unknown>): Pick<JobFields, 'scheduleType' | 'scheduleDays' | 'scheduleTimes'> {
  const days = listIn(scheduleDays);
  const times = listIn(scheduleTimes);
  return {
    ...(scheduleType ? { scheduleType: textOf(scheduleType) } : {}),
    ...(days && { scheduleDays: days as number[] }),
    ...(times && { scheduleTimes: times as string[] }),
  };
}

/** A list as its JSON text, as it is stored. */
function listIn(text: unknown): unknown[] | null {
  // The text [1,3] gives a list of two numbers; an object or broken JSON gives null, and
  // scheduleOf then leaves that field out.
  try {
    const value: unknown = JSON.parse(textOf(text));
    return Array.isArray(value) ? value : null;
  } catch {
    return null;
  }
}
