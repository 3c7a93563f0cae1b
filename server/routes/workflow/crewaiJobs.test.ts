import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';

let backend: TestBackend;
let db: Database.Database;
beforeAll(async () => {
  backend = await startBackend();
  db = new Database(join(backend.dataDir, 'db', 'morlith.db'));
  db.exec(`INSERT INTO jobs (id, title, status) VALUES ('idle', 'Idle', 'idle'), ('busy', 'Busy', 'in-progress'),
      ('quiet', 'Quiet', 'idle');
    INSERT INTO job_steps (id, job_id, step_order, title) VALUES ('of-busy', 'busy', 0, 'Step')`);
});
afterAll(async () => {
  db?.close();
  await backend?.[Symbol.asyncDispose]();
});

const call = async (method: string, path: string, body: object = {}) => {
  const response = await backend.request(`/api/crewai${path}`, { method, body });
  return { status: response.status, answer: (await response.json()) as any };
};

test('changes a job and its steps', async () => {
  const add = (title: string) => call('POST', '/jobs/idle/steps', { title, agent: 'CrewAI:ann' });
  const ids = [(await add('One')).answer.id, (await add('Two')).answer.id];
  await call('POST', '/jobs/idle/steps/reorder', { stepIds: [ids[1], 'of-busy', ids[0]] });
  await call('PATCH', `/job-steps/${ids[0]}`, { description: 'Do it', transitions: '{"pass":"2"}' });
  const steps = db.prepare("SELECT * FROM job_steps WHERE job_id = 'idle' ORDER BY step_order").all();
  expect(steps).toMatchObject([
    { id: ids[1], step_order: 0, step_type: 'task' },
    { id: ids[0], step_order: 2, description: 'Do it', transitions: '{"pass":"2"}' },
  ]);

  const weekly = { type: 'recurring', scheduleType: 'weekly', scheduleDays: [1], crewId: 'crew-1' };
  const { answer } = await call('PATCH', '/jobs/idle', weekly);
  expect(answer.job).toMatchObject({
    ...weekly,
    title: 'Idle',
    scheduleTimes: ['09:00'],
    lastExecution: null,
  });

  await call('DELETE', `/job-steps/${ids[0]}`);
  expect(await call('DELETE', '/jobs/idle')).toMatchObject({ answer: { success: true } });
  expect(db.prepare("SELECT count(*) AS n FROM job_steps WHERE job_id = 'idle'").get()).toEqual({ n: 0 });
});

const running = {
  success: false,
  error: 'The job is running. Stop it or wait for it to finish before editing.',
};

test.each([
  ['PATCH', '/jobs/none', {}, 404, { error: 'Job not found' }],
  ['DELETE', '/jobs/busy', {}, 409, running],
  ['PATCH', '/job-steps/none', {}, 404, { error: 'Step not found' }],
  ['DELETE', '/job-steps/of-busy', {}, 409, running],
  ['POST', '/jobs/quiet/steps', {}, 400, { error: 'title required' }],
  ['PATCH', '/jobs/quiet', { title: {} }, 400, { error: '"title" must be a text' }],
])('refuses %s %s with %j', async (method, path, body, status, answer) => {
  expect(await call(method, path, body)).toEqual({ status, answer });
});
