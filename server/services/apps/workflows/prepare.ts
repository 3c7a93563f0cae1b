import { getByWorkflowJob } from '../../../models/appWorkflows.ts';
import { getJob } from '../../../models/job.ts';
import { countSteps } from '../../../models/jobSteps.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { WORKFLOW_ALIAS } from '../../../shared/rules/appForms.ts';
import { refusal } from '../refusals.ts';
import type { WorkflowSnapshot } from './snapshots.ts';
import { stepsForWrite, textOf } from './steps.ts';

/** A workflow that an app is to get. */
export interface WorkflowRef {
  source: Job;
  alias: string;
}

/** Makes a name for a workflow out of its title. */
export function makeAlias(title: string, isTaken: (alias: string) => boolean): string {
  const plain = title
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 28);
  const isWeak = plain.length < 3 || /^v\d+$/.test(plain) || !WORKFLOW_ALIAS.test(plain);
  const base = isWeak ? 'wf' : plain;
  let alias = base;
  for (let count = 2; isTaken(alias); count += 1) alias = `${base}-${count}`;
  return alias;
}

/** Refuses a name that can't be used. */
export function checkAlias(alias: unknown, isTaken: (alias: string) => boolean): string {
  if (typeof alias !== 'string' || !WORKFLOW_ALIAS.test(alias)) throw refusal('workflowAliasInvalid');
  if (isTaken(alias)) throw refusal('workflowAliasTaken');
  return alias;
}

/** A job that can be copied into an app: neither one itself nor the copy of another. */
function eligibleSource(jobId: unknown): Job | null {
  const job = typeof jobId === 'string' ? getJob(jobId) : null;
  return job && job.appMeta?.container !== true && !getByWorkflowJob(job.id) ? job : null;
}

export function sourceWithSteps(jobId: unknown): Job {
  const source = eligibleSource(jobId);
  if (!source) throw refusal('workflowSourceInvalid');
  if (countSteps(source.id) === 0) throw refusal('workflowSourceNoSteps');
  return source;
}

/** The jobs that a new app is made of, each with its name in it. */
export function prepareWorkflowRefs(references: unknown[]): WorkflowRef[] {
  const prepared: WorkflowRef[] = [];
  const isTaken = (alias: string) => prepared.some(ref => ref.alias === alias);
  for (const reference of references) {
    const { jobId, alias } = isRecord(reference) ? reference : {};
    const source = sourceWithSteps(jobId);
    prepared.push({ source, alias: checkAlias(alias || makeAlias(source.title, isTaken), isTaken) });
  }
  return prepared;
}

/** The workflows that a new app brings as they were read from another one. */
export function prepareWorkflowSnapshots(
  snapshots: unknown,
  refs: Pick<WorkflowRef, 'alias'>[],
): Omit<WorkflowSnapshot, 'isDefault'>[] {
  if (snapshots === undefined) return [];
  if (!Array.isArray(snapshots)) throw refusal('workflowSnapshotsList');
  const taken = new Set(refs.map(({ alias }) => alias));
  return snapshots.map(given => {
    const snapshot = isRecord(given) ? given : {};
    const alias = checkAlias(snapshot.alias, name => taken.has(name));
    taken.add(alias);
    return {
      alias,
      title: textOf(snapshot.title) ?? alias,
      description: textOf(snapshot.description) ?? '',
      agent: textOf(snapshot.agent),
      plandeckId: textOf(snapshot.plandeckId),
      sourceJobId: eligibleSource(snapshot.sourceJobId)?.id ?? null,
      steps: stepsForWrite(snapshot.steps),
    };
  });
}
