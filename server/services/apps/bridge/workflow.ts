import { t } from '../../../i18n/index.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { isEmpty, NEVER_RUN, readNewestRun, runForPage } from '../runs/index.ts';
import { isRunning, resolveWorkflowJob } from '../workflows/index.ts';
import { fault, faultInWords } from './faults.ts';

interface PageRun {
  /** The name of the workflow; without one the first runs. */
  workflow?: unknown;
  inputs?: unknown;
}

/** Runs a workflow for the page of the app; answers the id of the run. */
export async function runWorkflow(app: Job, { workflow, inputs }: PageRun): Promise<string | null> {
  const target = find(app, workflow);
  if (!target) throw isEmpty(app) ? fault('NO_WORKFLOW', 'noWorkflow') : unknown(workflow);
  if (isRunning(target)) throw busy();
  const started = await runForPage(app, target, { inputs });
  if (started.success) return started.executionId;
  throw faultInWords('UPSTREAM_ERROR', started.error || 'workflow start failed', 400);
}

/** How the newest run of a workflow stands. */
export function workflowStatus(app: Job, workflow: unknown): object {
  const target = find(app, workflow);
  if (target) return readNewestRun(target);
  if (isEmpty(app)) return { ...NEVER_RUN, workflowConfigured: false };
  throw unknown(workflow);
}

const find = (app: Job, alias: unknown) => resolveWorkflowJob(app, alias ? String(alias) : null);

const unknown = (alias: unknown) => fault('NOT_FOUND', 'unknownWorkflow', { alias: alias || 'default' });
const busy = () => faultInWords('INVALID_ARGUMENT', t('appBridge.workflowBusy'), 409);
