import { aliasTaken, attach, cloneJobAsCopy, listForApp } from '../../../models/appWorkflows.ts';
import { getStepsForJob } from '../../../models/jobSteps.ts';
import { checkAlias, makeAlias, sourceWithSteps } from './prepare.ts';
import type { WorkflowSnapshot } from './snapshots.ts';
import { asRows, portableSteps } from './steps.ts';

export interface WorkflowSource {
  alias: string;
  copyJobId: string;
}

/**
 * Gives an app a copy of a job as it is now, behind those that it has. Call it in the transaction of whatever belongs to
 * it.
 */
export function attachWorkflow(appId: string, sourceJobId: unknown, alias?: unknown): WorkflowSource {
  const source = sourceWithSteps(sourceJobId);
  const isTaken = (name: string) => aliasTaken(appId, name);
  const name = checkAlias(alias || makeAlias(source.title, isTaken), isTaken);
  const copyJobId = cloneJobAsCopy(source, asRows(portableSteps(getStepsForJob(source.id))));
  attach(appId, copyJobId, name, source.id, listForApp(appId).length);
  return { alias: name, copyJobId };
}

/** Gives an app a workflow as it was read from another one. */
export function cloneSnapshot(appId: string, snapshot: Omit<WorkflowSnapshot, 'isDefault'>): WorkflowSource {
  const { alias, title, description, agent, plandeckId, sourceJobId, steps } = snapshot;
  const source = { title, description, agent, plandeck_id: plandeckId };
  const copyJobId = cloneJobAsCopy(source, asRows(steps));
  attach(appId, copyJobId, alias, sourceJobId, listForApp(appId).length);
  return { alias, copyJobId };
}
