import type { Express, Request, RequestHandler } from 'express';
import { tellFailuresAs } from '../../middleware/errors.ts';
import { validateMapLaunch } from '../../services/map/index.ts';
import {
  completeStep,
  getWorkflowStatus,
  retryStep,
  skipStep,
  startWorkflow,
} from '../../services/workflow/index.ts';
import { Refusal } from '../../shared/refusal.ts';
import { validateWorkflowStart } from '../../validation.ts';
import { expectShapes, refuseInvalid } from '../input.ts';

/** The runs of jobs: how they start, where they stand, and how the user helps them along. */
export function setupWorkflowRoutes(app: Express): void {
  app.use('/api/workflow', tellFailuresAs('only-error'));

  app.post('/api/workflow/start', async (req, res) => {
    refuseInvalid(validateWorkflowStart(req.body));
    const { jobId, userInput, nodeId, returnToAgentId } = expectShapes(req.body, {
      jobId: 'text',
      userInput: 'text',
      nodeId: 'text',
      returnToAgentId: 'text',
    });
    const check = validateMapLaunch(jobId!, nodeId ?? null);
    const options = { nodeId: nodeId ?? undefined, returnToAgentId: returnToAgentId ?? undefined };
    const answer = check.success ? await startWorkflow(jobId!, userInput, null, options) : check;
    res.status(answer.success ? 200 : 400).json(answer);
  });

  app.get('/api/workflow/status', (req, res) => {
    if (!req.query.jobId) throw new Refusal(400, 'jobId required');
    res.json(getWorkflowStatus(String(req.query.jobId)));
  });

  app.post('/api/workflow/retry-step', onStep(retryStep));
  app.post('/api/workflow/skip-step', onStep(skipStep));
  app.post('/api/workflow/complete-step', onStep(completeStep));
}

type Recovery = (jobId: string, stepId: string, note?: string | null) => Promise<{ success: boolean }>;

function onStep(recover: Recovery): RequestHandler {
  return async (req: Request, res) => {
    const { jobId, stepId, note } = expectShapes(req.body, { jobId: 'text', stepId: 'text', note: 'text' });
    if (!jobId || !stepId) throw new Refusal(400, 'jobId and stepId required');
    const answer = await recover(jobId, stepId, note);
    res.status(answer.success ? 200 : 400).json(answer);
  };
}
