import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';
import { say, withModel } from '../../../testing/chat.ts';
import { type CompanyServer, MEMBER, startCompanyServer } from '../../../testing/companyServer.ts';
import { type ModelServer, startModelServer } from '../../../testing/modelServer.ts';
import { OFFICIAL_KEY, offerChannel, type ScriptedChannel } from '../../../testing/officialChannel.ts';

let company: CompanyServer;
let channel: ScriptedChannel;
let model: ModelServer;
let backend: TestBackend;

beforeAll(async () => {
  company = await startCompanyServer();
  channel = offerChannel(company);
  model = await startModelServer();
  backend = await startBackend(withModel(model));
});

afterAll(async () => {
  await backend[Symbol.asyncDispose]();
  await company[Symbol.asyncDispose]();
  await model.close();
});

const sync = () => backend.json('/api/token/sync', { body: {} });
const bind = (api_key: unknown) => backend.request('/api/token/bind', { body: { api_key } });
const join = () => backend.json('/api/company/member', { body: { ...MEMBER, server_url: company.url } });

test('says what is missing before an official model can be used', async () => {
  expect(await backend.json('/api/token/status')).toMatchObject({
    success: true,
    token: { bound: false, enabled: false, confirmed: false, models: [], quota: null, unacknowledged: 0 },
  });
  expect(await sync()).toMatchObject({ success: false, code: 'company_server_not_configured' });
  await join();
  for (const [key, code] of [
    ['sk official', 'invalid_official_key'],
    [123456, 'invalid_official_key'],
    ['sk-of-nobody', 'official_key_not_recognized'],
  ] as const) {
    const answer = await bind(key);
    expect([answer.status, await answer.json()]).toMatchObject([400, { success: false, code }]);
  }
});

test('an official model is offered, used in a chat, metered, and blocked by its quota', async () => {
  await join();
  const bound: any = await (await bind(` ${OFFICIAL_KEY} `)).json();
  expect(bound.token).toMatchObject({ bound: true, key_hint: 'abc123', quota: { balance_available: 1000 } });
  await backend.json('/api/crewai/config', { body: { activeLlmId: 'official:ep-1' } });

  const events = await backend.events();
  const ended = (taskId: string) =>
    events.next('agent_progress', event => event.taskId === taskId && /complete|error/.test(event.type));
  // The scripted model says that it took 10 tokens in and 1 out: 0.02 and 0.01 points.
  expect(await ended((await say(backend, 'agent-001', 'Hello')).taskId)).toMatchObject({ type: 'complete' });
  const used = await backend.json('/api/token/status');
  expect(used.token).toMatchObject({ unacknowledged: 1, quota: { balance_available: 999, daily_used: 1 } });
  const reported = await sync();
  expect(reported.token).toMatchObject({
    unacknowledged: 0,
    quota: { balance_available: 999, daily_used: 1 },
  });
  expect([...channel.reports.values()]).toMatchObject([{ model: 'fine', tokens_in: 10, tokens_out: 1 }]);

  channel.state.keys[0]!.daily_limit = 1;
  await sync();
  expect(await ended((await say(backend, 'agent-001', 'Again')).taskId)).toMatchObject({
    type: 'error',
    data: { message: '官方模型今日额度已用完', code: 'daily_limit_reached' },
  });
  expect(model.requests).toHaveLength(1);
  expect(JSON.stringify(await backend.json('/api/crewai/config')) + backend.output()).not.toContain(
    OFFICIAL_KEY,
  );
});
