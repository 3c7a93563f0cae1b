import type { Express } from 'express';
import { tellFailuresAs } from '../../middleware/errors.ts';
import {
  clearStepHistory,
  createStep,
  deleteStep,
  getStepsForJob,
  getStepWithHistory,
  listStepsOfJob,
  reorderSteps,
  updateStep,
} from '../../models/jobSteps.ts';
import { Refusal } from '../../shared/refusal.ts';
import { readStepFields, restingJob, restingStep } from './jobInput.ts';

/** The page and the tools of agents come different ways to the same steps. */
const OF_JOB = ['/api/jobs/:id/steps', '/api/crewai/jobs/:id/steps'];
const STEP = ['/api/job-steps/:id', '/api/crewai/job-steps/:id'];

/** The steps of a job's workflow. */
export function setupJobStepsRoutes(app: Express): void {
  app.use(['/api/job-steps', '/api/crewai/jobs', '/api/crewai/job-steps'], tellFailuresAs('only-error'));

  app.get(OF_JOB, (req, res) => {
    const list = req.query.history === '0' ? listStepsOfJob : getStepsForJob;
    res.json({ steps: list(String(req.params.id)) });
  });
  app.post(OF_JOB, (req, res) => {
    const { id: jobId } = restingJob(String(req.params.id));
    const { title, ...fields } = readStepFields(req.body);
    if (!title) throw new Refusal(400, 'title required');
    const { stepType, description, agent, plandeckId, stepOrder, transitions, nodeId } = fields;
    const step = { jobId, title, stepType, description, agent, plandeckId, stepOrder, transitions, nodeId };
    res.json({ success: true, ...createStep(step) });
  });
  app.post(
    OF_JOB.map(path => `${path}/reorder`),
    (req, res) => {
      const { id } = restingJob(String(req.params.id));
      const { stepIds } = req.body;
      if (!Array.isArray(stepIds)) throw new Refusal(400, 'stepIds must be an array');
      reorderSteps(id, stepIds.map(String));
      res.json({ success: true });
    },
  );
  app.get('/api/job-steps/:id', (req, res) => {
    const step = getStepWithHistory(req.params.id);
    if (!step) throw new Refusal(404, 'Step not found');
    res.json({ step });
  });
  app.patch(STEP, (req, res) => {
    const { id } = restingStep(String(req.params.id));
    updateStep(id, readStepFields(req.body));
    res.json({ success: true });
  });
  app.delete(STEP, (req, res) => {
    deleteStep(restingStep(String(req.params.id)).id);
    res.json({ success: true });
  });
  app.post('/api/job-steps/:id/clear-history', (req, res) => {
    clearStepHistory(req.params.id);
    res.json({ success: true });
  });
}
