/*
 * Receives callbacks on one path and marks work as finished. The secret in the query is checked
 * before the body is read, so a refused call changes nothing. A job completes its workflow; a task
 * gets a message in the log and the status "done". Both are then broadcast as agent_callback.
 */
import type { Express } from 'express';
import { broadcast } from '../../events/sse.ts';
import { tellFailuresAs } from '../../middleware/errors.ts';
import { addMessage } from '../../models/messageLog.ts';
import { updateTaskStatus } from '../../models/task.ts';
import { CALLBACK_PATH, isCallbackSecret } from '../../services/adapters/callback.ts';
import { completeWorkflow } from '../../services/workflow/index.ts';
import { Refusal } from '../../shared/refusal.ts';
import { expectShapes } from '../input.ts';

/** Where outside agent frameworks report that a job or a task is finished. */
export function setupWebhookRoutes(app: Express): void {
  app.use(CALLBACK_PATH, tellFailuresAs('only-error'));

  app.post(CALLBACK_PATH, async (req, res) => {
    if (!isCallbackSecret(req.query.t)) throw new Refusal(401, 'Unauthorized');
    const { type, taskId, jobId, agent } = expectShapes(req.body, {
      type: 'text',
      taskId: 'text',
      jobId: 'text',
      agent: 'text',
    });
    const { result } = req.body;
    // If both ids are given, the job wins and the task is left as it is.
    if (jobId) {
      await completeWorkflow(jobId);
      broadcast('agent_callback', { type: type || 'workflow_complete', jobId, agent, result });
      res.json({ success: true, jobId, status: 'done' });
    } else if (taskId) {
      const kind = type || 'task_complete';
      // JSON.stringify gives no text for undefined, so a missing result is logged as "null".
      const content = JSON.stringify(result ?? null);
      addMessage({ type: kind, taskId, from: agent ?? '', to: 'dashboard', content });
      updateTaskStatus(taskId, 'done');
      broadcast('agent_callback', { type: kind, taskId, agent, result });
      res.json({ success: true, taskId, status: 'done' });
    } else {
      throw new Refusal(400, 'taskId or jobId required');
    }
  });
}
