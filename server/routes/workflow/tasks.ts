import type { Express } from 'express';
import { tellFailuresAs } from '../../middleware/errors.ts';
import { createTask, deleteTask, getTask, getTasks, updateTaskStatus } from '../../models/task.ts';
import { startTask } from '../../services/workflow/index.ts';
import { Refusal } from '../../shared/refusal.ts';
import { validateTaskCreate } from '../../validation.ts';
import { expectShapes, refuseInvalid } from '../input.ts';

/** What users track by hand beside a job. */
export function setupTasksRoutes(app: Express): void {
  app.use(['/api/tasks', '/api/task'], tellFailuresAs('only-error'));

  app.get('/api/tasks', (req, res) => {
    res.json({ tasks: getTasks(req.query.jobId ? String(req.query.jobId) : null) });
  });
  app.post('/api/tasks', (req, res) => {
    refuseInvalid(validateTaskCreate(req.body));
    const { id, jobId, title, description, agent } = expectShapes(req.body, {
      id: 'text',
      jobId: 'text',
      title: 'text',
      description: 'text',
      agent: 'text',
    });
    if (id && getTask(id)) throw new Refusal(409, 'Task already exists', { form: 'error' });
    const task = { id, jobId: jobId!, title: title!, description, agent: agent! };
    res.json({ success: true, ...createTask(task) });
  });
  app.delete('/api/tasks/:id', (req, res) => {
    deleteTask(req.params.id);
    res.json({ success: true });
  });
  app.post('/api/task/start', async (req, res) => {
    const { taskId } = expectShapes(req.body, { taskId: 'text' });
    if (!taskId) throw new Refusal(400, 'taskId required');
    const task = getTask(taskId);
    if (!task) throw new Refusal(404, 'Task not found');
    await startTask(task);
    res.json({ success: true, taskId, status: 'in-progress' });
  });
  app.post('/api/task/status', (req, res) => {
    const { taskId, status } = expectShapes(req.body, { taskId: 'text', status: 'text' });
    if (!taskId || !status) throw new Refusal(400, 'taskId and status required');
    updateTaskStatus(taskId, status);
    res.json({ success: true, taskId, status });
  });
}
