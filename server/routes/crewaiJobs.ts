import type { Express, Request, RequestHandler, Response } from 'express';
import { t } from '../i18n/index.ts';
import { deleteJob, getJob, updateJob } from '../models/job.ts';
import { createStep, deleteStep, getStep, reorderSteps, updateStep } from '../models/jobSteps.ts';
import type { Job, StepRow } from '../shared/records/jobs.ts';

const RUNNING_STATUSES = new Set(['in-progress', 'running']);

/** Changes to jobs and their steps, as agents make them through their tools; a running job stays as it is. */
export function setupCrewaiJobRoutes(app: Express): void {
  const onJob =
    (act: (job: Job, req: Request, res: Response) => void): RequestHandler =>
    (req, res) => {
      const job = getJob(String(req.params.id));
      if (!job) refuse(res, 404, 'Job not found');
      else if (isRunning(job)) refuse(res, 409, t('api.job.running'));
      else act(job, req, res);
    };
  const onStep =
    (act: (step: StepRow, req: Request) => void): RequestHandler =>
    (req, res) => {
      const step = getStep(String(req.params.id));
      if (!step) return refuse(res, 404, 'Step not found');
      if (isRunning(getJob(step.job_id))) return refuse(res, 409, t('api.job.running'));
      act(step, req);
      res.json({ success: true });
    };

  app.patch(
    '/api/crewai/jobs/:id',
    onJob(({ id }, req, res) => void res.json({ success: true, job: updateJob(id, req.body) })),
  );
  app.delete(
    '/api/crewai/jobs/:id',
    onJob(({ id }, _req, res) => {
      deleteJob(id);
      res.json({ success: true });
    }),
  );
  app.post(
    '/api/crewai/jobs/:id/steps',
    onJob(({ id: jobId }, req, res) => {
      const { stepType, title, description, agent, plandeckId, stepOrder, transitions, nodeId } = req.body;
      if (!title) return refuse(res, 400, 'title required');
      const fields = { stepType, title, description, agent, plandeckId, stepOrder, transitions, nodeId };
      res.json({ success: true, ...createStep({ jobId, ...fields }) });
    }),
  );
  app.post(
    '/api/crewai/jobs/:id/steps/reorder',
    onJob(({ id }, req, res) => {
      const { stepIds } = req.body;
      if (!Array.isArray(stepIds)) return refuse(res, 400, 'stepIds must be an array');
      reorderSteps(id, stepIds);
      res.json({ success: true });
    }),
  );
  app.patch(
    '/api/crewai/job-steps/:id',
    onStep(({ id }, req) => void updateStep(id, req.body)),
  );
  app.delete(
    '/api/crewai/job-steps/:id',
    onStep(({ id }) => deleteStep(id)),
  );
}

const isRunning = (job: Job | null) => RUNNING_STATUSES.has(job?.status ?? '');

function refuse(res: Response, status: number, error: string): void {
  res.status(status).json({ success: false, error });
}
