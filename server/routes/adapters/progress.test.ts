/*
 * Posts events to the progress route of a running backend and checks what comes of them: the
 * answer, the rows in the message history and the events sent to listeners. The tests share one
 * backend and its history, so they use agent and crew ids of their own to find just their rows.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend, waitUntil } from '../../../testing/backend.ts';

let backend: TestBackend;
beforeAll(async () => {
  backend = await startBackend();
});
// If the start fails there is no backend, and the optional call keeps the teardown from adding a
// second error.
afterAll(() => backend?.[Symbol.asyncDispose]());

const post = (event: object) => backend.request('/api/agent/progress', { body: event });
const rows = async (query: string) => (await backend.json(`/api/messages/history?${query}`)).messages;

// Progress of a library passes without an agent. Data that is no object is accepted too, as the
// route puts an empty object in its place.
test.each([
  [{ agentId: 'a' }, 400, 'Missing type'],
  [{ type: 'complete' }, 400, 'Missing agentId or type'],
  [{ type: 'library_index_progress', data: { libraryId: 'l', percent: 5 } }, 200, undefined],
  [{ type: 'complete', agentId: 'a', data: 'nonsense' }, 200, undefined],
])('answers %j', async (event, status, message) => {
  const response = await post(event);
  const { message: told } = (await response.json()) as any;
  // A success carries no message, hence the undefined in the table.
  expect([response.status, told]).toEqual([status, message]);
});

// A manager's reply is kept under the agent's own id, the other rows under "system". Only the
// first line of a task description is used, an interrupted or cut-off end has a text of its own,
// and the code NO_MODEL outweighs the error text that came with it.
test.each([
  ['crew_started', { crewName: 'Launch' }, 'system', '[Crew] "Launch" started'],
  [
    'crew_step_started',
    { agentName: 'Ann', taskDescription: 'Draft it\nwell' },
    'system',
    '[Ann] Started task: Draft it',
  ],
  ['crew_step_completed', { agentId: 'ann', isManagerResponse: true, output: 'I agree' }, 'ann', 'I agree'],
  ['crew_step_completed', { agentName: 'Ann' }, 'system', '[Ann] Completed task: Unnamed task'],
  [
    'crew_step_completed',
    { agentName: 'Ann', isManagerResponse: true, taskDescription: '发言被用户打断', end: 'interrupted' },
    'system',
    '[Ann] Interrupted by the user',
  ],
  [
    'crew_step_completed',
    { agentName: 'Ann', isManagerResponse: true, end: 'cut-off' },
    'system',
    '[Ann] Cut off, as the workbench was closed',
  ],
  ['crew_step_failed', { agentId: 'ann', error: 'no key' }, 'system', '[ann] Task failed: no key'],
  [
    'crew_error',
    { error: '未配置大模型', code: 'NO_MODEL' },
    'system',
    'Crew execution error: No model is set up yet. Please add one in the settings.',
  ],
  ['crew_error', {}, 'system', 'Crew execution error: Unknown error'],
  ['crew_job_created', { jobId: 'j1', stepsCount: 2 }, 'system', 'Created new job "j1" (j1), 2 step(s)'],
])('keeps %s %j in the history of the crew', async (type, data, from, content) => {
  // A fresh id for each case, so the query finds the row of this case alone; the match also fails
  // if there is more than one.
  const crew = `crew-${crypto.randomUUID()}`;
  await post({ type, agentId: crew, taskId: 'nr-crew-1', data });
  expect(await rows(`crewId=${crew}`)).toMatchObject([{ type, from_agent: from, content, crew_id: crew }]);
});

test('announces a crew event that leaves nothing in the history', async () => {
  const events = await backend.events();
  await post({ type: 'crew_started', agentId: 'crew-quiet', data: { crewName: 'Quiet', silent: true } });
  await post({ type: 'crew_orchestrating', agentId: 'crew-quiet', data: { agentId: 'ann' } });
  await events.next(
    'agent_progress',
    data => data.type === 'crew_orchestrating' && data.crewId === 'crew-quiet',
  );
  // The event posted last is awaited first, so the count is taken after both posts have been
  // announced.
  expect(events.of('agent_progress')).toHaveLength(2);
  expect(await rows('crewId=crew-quiet')).toEqual([]);
});

test('stores the replies of turns, and no empty cancels', async () => {
  const segments = [{ type: 'text', text: 'Half', stale: false }];
  await post({
    type: 'cancelled',
    agentId: 'ben',
    taskId: 't1',
    data: { message: 'Task cancelled by user' },
  });
  // A cancelled turn with segments is kept although its response is a mere space; t1 above has
  // neither and leaves no row. A completed turn is kept even without a response, as t3 shows with
  // its empty content.
  await post({ type: 'cancelled', agentId: 'ben', taskId: 't2', data: { response: ' ', segments } });
  await post({ type: 'complete', agentId: 'ben', taskId: 't3', data: {} });
  await post({
    type: 'complete',
    agentId: 'ben',
    taskId: 't4',
    data: { response: 'In the crew', crewId: '7' },
  });
  // The route answers before a reply is stored, so the test waits for the last one posted before
  // it reads the others.
  await waitUntil(async () => (await rows('crewId=7')).length === 1);
  expect((await rows('agentId=ben')).map((row: any) => [row.task_id, row.content])).toEqual([
    ['t2', ' '],
    ['t3', ''],
  ]);
  // The crew id turns the receiver into crew-7, and the row is absent from the list of ben's own
  // messages.
  expect(await rows('crewId=7')).toMatchObject([
    { from_agent: 'ben', to_agent: 'crew-7', content: 'In the crew' },
  ]);
});

test('keeps a reply that is larger than any other request may be', async () => {
  // 26 MiB, which is 27,262,976 characters of one byte each.
  const response = 'x'.repeat(26 * 1024 * 1024);
  expect((await post({ type: 'complete', agentId: 'big', taskId: 'big', data: { response } })).status).toBe(
    200,
  );
  const { message } = await backend.json('/api/messages/by-task/big');
  expect(message.content).toHaveLength(response.length);
});
