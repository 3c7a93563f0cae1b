import type { Express } from 'express';
import { t } from '../../i18n/index.ts';
import { tellFailuresAs } from '../../middleware/errors.ts';
import { deleteJob, getJob, getVisibleJobs, updateJob } from '../../models/job.ts';
import {
  deleteExecution,
  getExecution,
  getExecutionsForJob,
  listExecutionsOfJob,
} from '../../models/jobExecutions.ts';
import { hideCredentials, restoreCredentials } from '../../services/apps/index.ts';
import { cancelJob, createJobOfUser } from '../../services/workflow/index.ts';
import { Refusal } from '../../shared/refusal.ts';
import { getPlandeck, getPlandeckMd } from '../../storage/plandecks/index.ts';
import { validateJobCreate, validateJobUpdate } from '../../validation.ts';
import { refuseInvalid } from '../input.ts';
import { readJobFields, restingJob } from './jobInput.ts';

/** Jobs and the records of their runs. */
export function setupJobsRoutes(app: Express): void {
  app.use(['/api/jobs', '/api/executions'], tellFailuresAs('only-error'));

  app.get('/api/jobs', (_req, res) => {
    res.json({ jobs: getVisibleJobs().map(hideCredentials) });
  });
  app.post('/api/jobs', (req, res) => {
    refuseInvalid(validateJobCreate(req.body));
    const { id, title, description, agent, plandeckId, plandeck, crewId, ...others } = readJobFields(
      req.body,
    );
    if (id && getJob(id)) throw new Refusal(409, 'Job already exists', { form: 'error' });
    const { type, scheduleType, scheduleDays, scheduleTimes } = others;
    const schedule = { type, scheduleType, scheduleDays, scheduleTimes };
    const job = { id, title: title!, description, agent, plandeckId, plandeck, crewId, ...schedule };
    res.json({ success: true, ...createJobOfUser(job) });
  });
  app.get('/api/jobs/:id/plandeck', (req, res) => {
    const job = getJob(req.params.id);
    if (!job) throw new Refusal(404, 'Job not found');
    const { plandeckId } = job;
    if (!plandeckId) throw new Refusal(400, 'No Plandeck associated with this job');
    const [markdown, data] = [getPlandeckMd(plandeckId), getPlandeck(plandeckId)];
    if (markdown === null && !data) throw new Refusal(404, 'Plandeck not found');
    res.json({ success: true, plandeckId, markdown, data });
  });
  app.patch('/api/jobs/:id', (req, res) => {
    const { id, appMeta: stored } = restingJob(req.params.id);
    refuseInvalid(validateJobUpdate(req.body));
    const { appMeta, ...fields } = readJobFields(req.body);
    const record = appMeta && restoreCredentials(appMeta, stored);
    updateJob(id, { ...fields, ...(appMeta !== undefined && { appMeta: record }) });
    res.json({ success: true });
  });
  app.delete('/api/jobs/:id', (req, res) => {
    deleteJob(restingJob(req.params.id).id);
    res.json({ success: true });
  });
  app.post('/api/jobs/:id/cancel', async (req, res) => {
    const answer = await cancelJob(req.params.id);
    res.status(answer.success ? 200 : 400).json(answer);
  });

  app.get('/api/jobs/:id/executions', (req, res) => {
    const list = req.query.outputs === '0' ? listExecutionsOfJob : getExecutionsForJob;
    res.json({ executions: list(req.params.id) });
  });
  app.get('/api/executions/:id', (req, res) => {
    const execution = getExecution(req.params.id);
    if (!execution) throw new Refusal(404, 'Execution not found');
    res.json({ execution });
  });
  app.delete('/api/executions/:id', (req, res) => {
    const { id } = req.params;
    if (getExecution(id)?.status === 'running')
      throw new Refusal(409, t('api.job.running'), { form: 'error' });
    deleteExecution(id);
    res.json({ success: true });
  });
}
