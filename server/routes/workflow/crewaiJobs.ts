import type { Express } from 'express';
import { tellFailuresAs } from '../../middleware/errors.ts';
import { deleteJob, getVisibleJobs, updateJob } from '../../models/job.ts';
import { createJobByAgent, type StepPlan, startJobByAgent } from '../../services/workflow/index.ts';
import { isRecord } from '../../shared/isRecord.ts';
import { Refusal } from '../../shared/refusal.ts';
import { expectShapes } from '../input.ts';
import { readJobFields, restingJob } from './jobInput.ts';

/** Jobs as agents work with them through their tools. */
export function setupCrewaiJobRoutes(app: Express): void {
  app.use('/api/crewai/jobs', tellFailuresAs('only-error'));

  app.get('/api/crewai/jobs', (_req, res) => {
    const jobs = getVisibleJobs().map(({ id, title, description, status, agentId, plandeckId }) => ({
      id,
      title,
      description,
      status,
      agentId,
      plandeckId,
    }));
    res.json({ jobs });
  });
  app.post('/api/crewai/jobs/auto', async (req, res) => {
    const { userInput, sourceJobId, crewId, steps } = expectShapes(req.body, {
      userInput: 'text',
      sourceJobId: 'text',
      crewId: 'text',
      steps: 'objects',
    });
    if (!userInput) throw new Refusal(400, 'userInput required');
    const crew = crewId || null;
    const answer = sourceJobId
      ? await startJobByAgent(sourceJobId, userInput, crew)
      : await createJobByAgent({
          userInput,
          steps: (steps ?? []).map(readStepPlan),
          autoStart: req.body.autoStart !== false,
          crewId: crew,
        });
    res.json(answer);
  });
  app.patch('/api/crewai/jobs/:id', (req, res) => {
    const { id } = restingJob(req.params.id);
    res.json({ success: true, job: updateJob(id, readJobFields(req.body)) });
  });
  app.delete('/api/crewai/jobs/:id', (req, res) => {
    deleteJob(restingJob(req.params.id).id);
    res.json({ success: true });
  });
}

function readStepPlan(step: Record<string, unknown>): StepPlan {
  const { transitions } = step;
  const fields = expectShapes(step, {
    title: 'text',
    description: 'text',
    agentId: 'text',
    stepType: 'text',
    plandeckId: 'text',
  });
  return { ...fields, transitions: isRecord(transitions) ? transitions : null };
}
