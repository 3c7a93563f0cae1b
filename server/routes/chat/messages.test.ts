import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';

let backend: TestBackend;
beforeAll(async () => {
  backend = await startBackend();
});
afterAll(() => backend?.[Symbol.asyncDispose]());

const send = (body: object) => backend.request('/api/message/send', { body });
const contents = async (query: string) => {
  const { messages } = await backend.json(`/api/messages/history?${query}`);
  return messages.map((message: any) => message.content);
};

/** Rows as other parts of the system write them. */
function insert(rows: Record<string, string | null>[]): void {
  const db = new DatabaseSync(join(backend.dataDir, 'db', 'morlith.db'));
  for (const row of rows) {
    const columns = Object.keys({ id: '', type: '', ...row });
    const values = Object.values({ id: crypto.randomUUID(), type: 'chat', ...row });
    db.prepare(`INSERT INTO message_log (${columns}) VALUES (${columns.map(() => '?')})`).run(...values);
  }
  db.close();
}

test.each([
  [{ content: 'Hi' }, { success: false, error: 'Invalid request', details: [{ field: 'agentId' }] }],
  [
    { agentId: 'a', content: '', message: '' },
    { error: 'Invalid request', details: [{ field: 'content' }] },
  ],
  [{ agentId: 'a', content: 'x'.repeat(10_001) }, { error: 'Invalid request' }],
  [{ agentId: 'CrewAI:', content: 'Hi' }, { error: 'Invalid agentId' }],
  [{ agentId: 'CrewAI:../../config/app', content: 'Hi' }, { error: 'Invalid agentId' }],
  [{ agentId: 'Elsewhere:a', content: 'Hi' }, { error: 'Adapter not found: Elsewhere' }],
  [
    { agentId: 'CrewAI:a', chatSessionId: 'p2p-a', content: 'Hi' },
    { error: 'chatSessionId does not match agentId' },
  ],
  [{ agentId: 'a', content: 'Hi', history: 'none' }, { error: '"history" must be a list of objects' }],
  [{ agentId: 'a', content: 'Hi', jobId: {} }, { error: '"jobId" must be a text' }],
])('refuses %j', async (body, answer) => {
  const response = await send(body);
  expect(response.status).toBe(400);
  expect(await response.json()).toMatchObject(answer);
  expect(await contents('agentId=a')).toEqual([]);
});

test('shows each chat its own messages, in the order in which they were sent', async () => {
  insert([
    { from_agent: 'dashboard', to_agent: 'ada_1', content: 'second', timestamp: '2026-01-02T08:00:00.000Z' },
    { from_agent: 'ada_1', to_agent: 'dashboard', content: 'third', timestamp: '2026-01-02 09:00:00' },
    { from_agent: 'dashboard', to_agent: 'ada_1', content: 'first', timestamp: '2026-01-02 07:00:00' },
    { from_agent: 'dashboard', to_agent: 'adaX1', content: 'for another agent' },
    { from_agent: 'ada_1', to_agent: 'crew-7', crew_id: '7', content: 'in the crew' },
    { type: 'node_closeout', from_agent: 'system', to_agent: 'bob', content: 'close-out' },
    { type: 'workflow_step', from_agent: 'dashboard', to_agent: 'bob', content: 'a step' },
    { type: 'workflowish', from_agent: 'dashboard', to_agent: 'bob', content: 'no step' },
    { type: 'agent_notice', from_agent: 'system', to_agent: 'dashboard', content: 'a notice' },
  ]);
  expect(await contents('agentId=CrewAI:ada_1')).toEqual(['first', 'second', 'third']);
  expect(await contents('agentId=ada_1&limit=2')).toEqual(['second', 'third']);
  expect(await contents('crewId=7&agentId=ada_1')).toEqual(['in the crew']);
  expect(await contents('type=system&agentId=ada_1')).toEqual(['a step', 'a notice']);
  expect(await contents(`agentId=ada_1&limit=${10 ** 20}`)).toHaveLength(3);
  const { logs } = await backend.json('/api/logs?limit=none');
  expect(logs.at(-1).content).toBe('first');
});

test('a long job pushes nothing out of a chat', async () => {
  const notice = { type: 'workflow_step', from_agent: 'system', to_agent: 'dan', job_id: 'j', crew_id: '10' };
  const notices = Array.from({ length: 60 }, (_, at) => ({
    ...notice,
    content: `step ${at}`,
    timestamp: new Date(Date.UTC(2026, 0, 5, 8, at)).toISOString(),
  }));
  const said = { from_agent: 'dashboard', content: 'Hello', timestamp: '2026-01-05T07:00:00.000Z' };
  const heard = ['agent_notice', 'workflow_error'].map(type => ({ ...said, type, from_agent: 'system' }));
  insert([{ ...said, to_agent: 'dan' }, { ...said, to_agent: 'crew-10' }, ...heard, ...notices]);
  expect(await contents('agentId=dan')).toEqual(['Hello']);
  expect((await contents('crewId=10')).slice(0, 2)).toEqual(['Hello', 'step 10']);
  const ofSystem: string[] = await contents('type=system');
  expect(ofSystem.filter(content => content === 'Hello')).toHaveLength(heard.length);
  expect(ofSystem).toContain('step 59');
});

test('tells the newest words of each chat, and what the user has had agents forget', async () => {
  const at = (minute: number) => `2026-01-03T08:0${minute}:00.000Z`;
  const note = { type: 'chat_note', from_agent: 'system', content: '{"type":"context-cleared"}' };
  insert([
    { ...note, to_agent: 'cleo', timestamp: at(1) },
    { from_agent: 'cleo', to_agent: 'dashboard', content: `Long${'.'.repeat(5000)}`, timestamp: at(2) },
    { from_agent: 'cleo', to_agent: 'dashboard', content: '', timestamp: at(3) },
    { ...note, to_agent: 'cleo', content: 'no note of the page', timestamp: at(0) },
    { type: 'workflow_step', from_agent: 'system', to_agent: 'cleo', content: 'a step', timestamp: at(4) },
    { from_agent: 'cleo', to_agent: 'crew-8', crew_id: 'crew-8', content: 'We', timestamp: at(5) },
  ]);
  const { latest, cleared } = await backend.json('/api/messages/latest');
  expect(latest.cleo.content).toMatch(/^Long\.{1000,2000}$/);
  expect(latest['crew-8']).toMatchObject({ from_agent: 'cleo', content: 'We' });
  expect(latest).not.toHaveProperty('dashboard');
  expect(cleared).toEqual({ cleo: at(1) });
});

test('says so when no model is set up', async () => {
  const events = await backend.events();
  const { taskId } = await backend.json('/api/message/send', {
    body: { agentId: 'agent-101-gongzuo', content: 'Hi', imagePaths: null },
  });
  await events.next('agent_status', ({ status }) => status === 'idle');
  const own = events.of('agent_progress').filter(event => event.taskId === taskId);
  expect(own.map(({ type, data }) => [type, data.message ?? data.status])).toEqual([
    ['error', '未配置大模型，请先在设置中添加模型'],
    ['agent_status', 'idle'],
  ]);
});

test('keeps messages that the page reports itself', async () => {
  const body = { to: 'crew-9', type: 'crew_chat', content: { text: 'Hello' } };
  expect(await backend.json('/api/messages', { body })).toEqual({ success: true });
  expect(await contents('crewId=crew-9')).toEqual(['{"text":"Hello"}']);
});

test('questions from chat platforms don’t push out what the user and the agent have said', async () => {
  const minute = (at: number) => new Date(Date.UTC(2026, 0, 5, 8, at)).toISOString();
  const question = (at: number) => ({
    type: 'connector_message',
    ...{ from_agent: 'connector:wecom', to_agent: 'eva', content: `q${at}`, timestamp: minute(at) },
    details_json: JSON.stringify({ taskId: `t${at}` }),
  });
  const answer = (at: number) => {
    const chat = { from_agent: 'eva', to_agent: 'dashboard', timestamp: minute(100 + at) };
    return { ...chat, content: `a${at}`, task_id: `t${at}` };
  };
  const asked = Array.from({ length: 60 }, (_, at) => at);
  const mine = { from_agent: 'dashboard', to_agent: 'eva', content: 'mine', timestamp: minute(0) };
  insert([mine, ...asked.map(question), ...asked.map(answer)]);
  const newest = asked.slice(-25);
  expect(await contents('agentId=eva')).toEqual([
    'mine',
    ...newest.map(at => `q${at}`),
    ...newest.map(at => `a${at}`),
  ]);
});
