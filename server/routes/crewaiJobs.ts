import type { Express } from 'express';
import { t } from '../i18n/index.ts';
import { tellFailuresAs } from '../middleware/errors.ts';
import { deleteJob, getJob, updateJob } from '../models/job.ts';
import { createStep, deleteStep, getStep, reorderSteps, updateStep } from '../models/jobSteps.ts';
import type { Job, StepRow } from '../shared/records/jobs.ts';
import { Refusal } from '../shared/refusal.ts';
import { expectShapes } from './input.ts';

const RUNNING_STATUSES = new Set(['in-progress', 'running']);

const NEW_STEP = {
  stepType: 'text',
  title: 'text',
  description: 'text',
  agent: 'text',
  plandeckId: 'text',
  stepOrder: 'number',
  transitions: 'text',
  nodeId: 'text',
} as const;
const STEP_CHANGES = { ...NEW_STEP, status: 'text', output: 'text', history: 'text' } as const;
const JOB_CHANGES = {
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

/** Changes to jobs and their steps, as agents make them through their tools; a running job stays as it is. */
export function setupCrewaiJobRoutes(app: Express): void {
  app.use(['/api/crewai/jobs', '/api/crewai/job-steps'], tellFailuresAs('only-error'));

  app.patch('/api/crewai/jobs/:id', (req, res) => {
    const { id } = restingJob(req.params.id);
    const changes = expectShapes(req.body, JOB_CHANGES) as Parameters<typeof updateJob>[1];
    res.json({ success: true, job: updateJob(id, changes) });
  });
  app.delete('/api/crewai/jobs/:id', (req, res) => {
    deleteJob(restingJob(req.params.id).id);
    res.json({ success: true });
  });
  app.post('/api/crewai/jobs/:id/steps', (req, res) => {
    const { id: jobId } = restingJob(req.params.id);
    const { title, ...fields } = expectShapes(req.body, NEW_STEP);
    if (!title) throw new Refusal(400, 'title required');
    const { stepType, description, agent, plandeckId, stepOrder, transitions, nodeId } = fields;
    const step = { jobId, title, stepType, description, agent, plandeckId, stepOrder, transitions, nodeId };
    res.json({ success: true, ...createStep(step) });
  });
  app.post('/api/crewai/jobs/:id/steps/reorder', (req, res) => {
    const { id } = restingJob(req.params.id);
    const { stepIds } = req.body;
    if (!Array.isArray(stepIds)) throw new Refusal(400, 'stepIds must be an array');
    reorderSteps(id, stepIds.map(String));
    res.json({ success: true });
  });
  app.patch('/api/crewai/job-steps/:id', (req, res) => {
    const { id } = restingStep(req.params.id);
    updateStep(id, expectShapes(req.body, STEP_CHANGES) as Parameters<typeof updateStep>[1]);
    res.json({ success: true });
  });
  app.delete('/api/crewai/job-steps/:id', (req, res) => {
    deleteStep(restingStep(req.params.id).id);
    res.json({ success: true });
  });
}

function restingJob(id: string): Job {
  const job = getJob(id);
  if (!job) throw new Refusal(404, 'Job not found');
  refuseWhileRunning(job);
  return job;
}

function restingStep(id: string): StepRow {
  const step = getStep(id);
  if (!step) throw new Refusal(404, 'Step not found');
  refuseWhileRunning(getJob(step.job_id));
  return step;
}

function refuseWhileRunning(job: Job | null): void {
  if (RUNNING_STATUSES.has(job?.status ?? ''))
    throw new Refusal(409, t('api.job.running'), { form: 'error' });
}
