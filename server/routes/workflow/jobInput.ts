import { t } from '../../i18n/index.ts';
import { getJob, type JobFields } from '../../models/job.ts';
import { getStep, type StepFields } from '../../models/jobSteps.ts';
import type { Job, StepRow } from '../../shared/records/jobs.ts';
import { Refusal } from '../../shared/refusal.ts';
import { expectShapes } from '../input.ts';

const RUNNING_STATUSES = new Set(['in-progress', 'running']);

const JOB = {
  id: 'text',
  title: 'text',
  description: 'text',
  status: 'text',
  type: 'text',
  plandeckId: 'text',
  plandeck: 'text',
  agent: 'text',
  agentId: 'text',
  crewId: 'text',
  crew_id: 'text',
  appMeta: 'object',
  scheduleType: 'text',
  scheduleDays: 'list',
  scheduleTimes: 'texts',
} as const;

const STEP = {
  stepType: 'text',
  title: 'text',
  description: 'text',
  agent: 'text',
  plandeckId: 'text',
  stepOrder: 'number',
  status: 'text',
  output: 'text',
  history: 'text',
  transitions: 'text',
  nodeId: 'text',
} as const;

export function readJobFields(body: Record<string, unknown>) {
  return expectShapes(body, JOB) as JobFields & { id?: string | null; status?: string | null };
}

export function readStepFields(body: Record<string, unknown>) {
  return expectShapes(body, STEP) as StepFields;
}

/** The job that is to be changed; one that runs stays as it is. */
export function restingJob(id: string): Job {
  const job = getJob(id);
  if (!job) throw new Refusal(404, 'Job not found');
  refuseWhileRunning(job);
  return job;
}

export function restingStep(id: string): StepRow {
  const step = getStep(id);
  if (!step) throw new Refusal(404, 'Step not found');
  refuseWhileRunning(getJob(step.job_id));
  return step;
}

function refuseWhileRunning(job: Job | null): void {
  if (!RUNNING_STATUSES.has(job?.status ?? '')) return;
  throw new Refusal(409, t('api.job.running'), { form: 'error' });
}
