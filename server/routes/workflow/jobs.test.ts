import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';

let backend: TestBackend;
let db: Database.Database;
beforeAll(async () => {
  backend = await startBackend();
  db = new Database(join(backend.dataDir, 'db', 'morlith.db'));
  db.exec(`INSERT INTO jobs (id, title, status) VALUES ('quiet', 'Quiet', 'idle'), ('busy', 'Busy', 'in-progress');
    INSERT INTO job_steps (id, job_id, step_order, title) VALUES ('of-busy', 'busy', 0, 'Step');
    INSERT INTO job_executions (id, job_id, status) VALUES ('going', 'busy', 'running')`);
});
afterAll(async () => {
  db?.close();
  await backend?.[Symbol.asyncDispose]();
});

const call = async (method: string, path: string, body?: object) => {
  const response = await backend.request(path, { method, body });
  return [response.status, await response.json()] as [number, any];
};
const running = {
  success: false,
  error: 'The job is running. Stop it or wait for it to finish before editing.',
};
const invalid = (field: string, message: string) => ({
  success: false,
  error: 'Invalid request',
  details: [{ field, message }],
});

test('keeps a job with a card as its step, and the records of its runs', async () => {
  const card = { id: 'PD-001', name: 'Publish', agent: 'agent-101-gongzuo', description: 'Puts it online' };
  await call('POST', '/api/plandecks', card);
  const [, { id }] = await call('POST', '/api/jobs', { title: 'Job', plandeckId: 'PD-001', status: 'done' });
  expect(await call('GET', `/api/jobs/${id}/steps`)).toMatchObject([
    200,
    {
      steps: [
        {
          stepType: 'plandeck',
          title: 'Publish',
          agent: 'agent-101-gongzuo',
          nodeId: 'step-1',
          stepOrder: 0,
        },
      ],
    },
  ]);
  expect(await call('GET', `/api/jobs/${id}/plandeck`)).toMatchObject([
    200,
    { success: true, plandeckId: 'PD-001', markdown: expect.stringContaining('Publish'), data: card },
  ]);

  const output = 'x'.repeat(1000);
  db.prepare(
    `INSERT INTO job_executions (id, job_id, status, steps_data) VALUES ('run', ?, 'completed', ?)`,
  ).run(id, JSON.stringify([{ stepId: 's', output }]));
  const [, short] = await call('GET', `/api/jobs/${id}/executions?outputs=0`);
  expect(short.executions).toMatchObject([{ id: 'run', status: 'completed' }]);
  expect(JSON.stringify(short)).not.toContain(output);
  expect(await call('GET', '/api/executions/run')).toMatchObject([
    200,
    { execution: { stepsData: [{ output }] } },
  ]);

  db.prepare(`UPDATE job_steps SET output = 'now', history = ? WHERE job_id = ?`).run(
    JSON.stringify([{ output, status: 'completed', archivedAt: '2026-01-01T00:00:00.000Z' }]),
    id,
  );
  const [, { steps }] = await call('GET', `/api/jobs/${id}/steps?history=0`);
  expect(steps).toMatchObject([{ title: 'Publish', stepType: 'plandeck', output: 'now', historyCount: 1 }]);
  expect(JSON.stringify(steps)).not.toContain(output);
  expect(await call('GET', `/api/job-steps/${steps[0].id}`)).toMatchObject([
    200,
    { step: { output: 'now', history: [{ output }] } },
  ]);
  expect((await call('GET', '/api/jobs'))[1].jobs).toContainEqual(
    expect.objectContaining({ id, stepCount: 1 }),
  );

  const [, { jobs }] = await call('GET', '/api/crewai/jobs');
  expect(jobs[0]).toEqual({
    id,
    title: 'Job',
    description: null,
    status: 'idle',
    agentId: null,
    plandeckId: 'PD-001',
  });
  expect(await call('DELETE', `/api/jobs/${id}`)).toEqual([200, { success: true }]);
  expect((await call('GET', `/api/jobs/${id}/executions`))[1].executions).toHaveLength(1);
  await call('DELETE', '/api/executions/run');
  expect((await call('GET', `/api/jobs/${id}/executions`))[1].executions).toEqual([]);
});

test('keeps tasks and hands them to their agents', async () => {
  const events = await backend.events();
  const task = { jobId: 'quiet', title: 'Look', agent: 'nobody:agent-001' };
  const [, { id: taskId }] = await call('POST', '/api/tasks', task);
  expect(await call('POST', '/api/task/start', { taskId })).toEqual([
    200,
    { success: true, taskId, status: 'in-progress' },
  ]);
  await events.next('task_updated', data => data.status === 'in-progress');
  await call('POST', '/api/task/status', { taskId, status: 'on hold' });
  expect(await call('GET', '/api/tasks?jobId=quiet')).toMatchObject([
    200,
    { tasks: [{ status: 'on hold' }] },
  ]);
  const { message } = await backend.json(`/api/messages/by-task/${taskId}`);
  expect(message).toMatchObject({ type: 'task_assign', content: '{"title":"Look","description":null}' });
  await call('DELETE', `/api/tasks/${taskId}`);
  expect(await call('GET', '/api/tasks?jobId=quiet')).toEqual([200, { tasks: [] }]);
});

test.each<[string, string, object | undefined, number, object]>([
  ['POST', '/api/jobs', {}, 400, invalid('title', 'Job标题是必填项')],
  ['POST', '/api/jobs', { title: 'J', id: '../x' }, 400, invalid('id', 'Job ID不能包含路径')],
  ['POST', '/api/jobs', { title: 'J', id: 'quiet' }, 409, { success: false, error: 'Job already exists' }],
  [
    'POST',
    '/api/jobs',
    { title: 'J', scheduleTimes: '9' },
    400,
    { error: '"scheduleTimes" must be a list of texts' },
  ],
  ['PATCH', '/api/jobs/none', {}, 404, { error: 'Job not found' }],
  ['PATCH', '/api/jobs/busy', { title: '' }, 409, running],
  ['PATCH', '/api/jobs/quiet', { description: null }, 400, invalid('description', '描述必须是字符串')],
  ['DELETE', '/api/jobs/busy', undefined, 409, running],
  ['GET', '/api/jobs/quiet/plandeck', undefined, 400, { error: 'No Plandeck associated with this job' }],
  ['POST', '/api/jobs/none/cancel', undefined, 400, { success: false, error: 'Job not found' }],
  ['POST', '/api/jobs/busy/steps', {}, 409, running],
  ['POST', '/api/jobs/quiet/steps', {}, 400, { error: 'title required' }],
  ['POST', '/api/jobs/quiet/steps/reorder', {}, 400, { error: 'stepIds must be an array' }],
  ['GET', '/api/job-steps/none', undefined, 404, { error: 'Step not found' }],
  ['PATCH', '/api/job-steps/none', {}, 404, { error: 'Step not found' }],
  ['DELETE', '/api/job-steps/of-busy', undefined, 409, running],
  ['POST', '/api/job-steps/of-busy/clear-history', undefined, 200, { success: true }],
  ['GET', '/api/executions/none', undefined, 404, { error: 'Execution not found' }],
  ['DELETE', '/api/executions/going', undefined, 409, running],
  ['DELETE', '/api/executions/none', undefined, 200, { success: true }],
  ['POST', '/api/tasks', { jobId: 'quiet', title: 'T' }, 400, invalid('agent', 'Agent是必填项')],
  ['POST', '/api/task/start', {}, 400, { error: 'taskId required' }],
  ['POST', '/api/task/start', { taskId: 'none' }, 404, { error: 'Task not found' }],
  ['POST', '/api/task/status', { taskId: 'x' }, 400, { error: 'taskId and status required' }],
  ['POST', '/api/workflow/start', {}, 400, invalid('jobId', 'Job ID是必填项')],
  ['POST', '/api/workflow/start', { jobId: 'none' }, 400, { success: false, error: 'Job not found' }],
  [
    'POST',
    '/api/workflow/start',
    { jobId: 'busy' },
    400,
    { success: false, error: 'Job already in progress', code: 'JOB_IN_PROGRESS' },
  ],
  [
    'POST',
    '/api/workflow/start',
    { jobId: 'quiet' },
    400,
    { success: false, error: 'Job must specify an execution agent' },
  ],
  [
    'POST',
    '/api/workflow/start',
    { jobId: 'quiet', nodeId: 'n' },
    400,
    { success: false, error: 'workflow or app must be mounted on this node' },
  ],
  ['GET', '/api/workflow/status', undefined, 400, { error: 'jobId required' }],
  [
    'GET',
    '/api/workflow/status?jobId=quiet',
    undefined,
    200,
    { jobId: 'quiet', status: 'idle', currentStep: 0, totalSteps: 0 },
  ],
  ['POST', '/api/workflow/skip-step', { jobId: 'quiet' }, 400, { error: 'jobId and stepId required' }],
  ['POST', '/api/crewai/jobs/auto', {}, 400, { error: 'userInput required' }],
  [
    'POST',
    '/api/crewai/jobs/auto',
    { userInput: 'x', sourceJobId: 'none' },
    404,
    { error: 'Source job not found' },
  ],
  [
    'POST',
    '/api/crewai/jobs/auto',
    { userInput: 'x', sourceJobId: 'quiet' },
    400,
    { error: 'Source job has no steps' },
  ],
  [
    'POST',
    '/api/crewai/jobs/auto',
    { userInput: 'x', steps: [] },
    400,
    { error: 'No steps provided and no sourceJobId to reuse' },
  ],
  ['POST', '/webhook/task-complete?t=0', { jobId: 'busy' }, 401, { error: 'Unauthorized' }],
])('%s %s with %j', async (method, path, body, status, answer) => {
  expect(await call(method, path, body)).toEqual([status, answer]);
});
