import { expect, test } from 'vitest';
import { startBackend } from '../testing/backend.ts';
import { say, withModel } from '../testing/chat.ts';
import { startModelServer } from '../testing/modelServer.ts';

test('the backend serves the built page, and answers over the gateway', async () => {
  await using model = await startModelServer();
  model.answerAlways('Hello from the model.');
  await using backend = await startBackend(withModel(model, { agents: ['ann'], viaGateway: true }));
  expect(await (await backend.request('/any/screen')).text()).toContain('<div id="app">');

  const events = await backend.events();
  const { taskId } = await say(backend, 'ann', 'Hello');
  const isEnd = (event: any) => event.taskId === taskId && event.type === 'complete';
  expect((await events.next('agent_progress', isEnd)).data.response).toBe('Hello from the model.');
  expect(await backend.json('/health/detailed')).toMatchObject({
    status: 'healthy',
    components: { llm_proxy: { status: 'up' } },
  });
});
