import { rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { startBackend } from '../../../testing/backend.ts';
import { say, withModel } from '../../../testing/chat.ts';
import { startModelServer } from '../../../testing/modelServer.ts';

test('goes on with the conversation after a crash, through the gateway and with an API key', async () => {
  await using model = await startModelServer();
  const options = withModel(model, { viaGateway: true, env: { MORLITH_API_KEY: 'secret' } });
  const first = await startBackend(options);
  const { dataDir } = first;
  try {
    const events = await first.events();
    model.answer('Nice to meet you.', [{ text: 'Once upon' }, { wait: 15_000 }]);
    const idle = (taskId: string) =>
      events.next('agent_progress', data => data.taskId === taskId && data.data.status === 'idle');
    await idle((await say(first, 'agent-001', 'I am Kim')).taskId);
    await say(first, 'agent-001', 'Tell me a story');
    await events.next('agent_progress', ({ data }) => data.text === 'Once upon');
    expect(events.of('llm_proxy_degraded')).toEqual([]);
    await first.stop('SIGKILL');

    await using second = await startBackend({ ...options, dataDir, prepare: undefined });
    const { messages } = await second.json('/api/messages/history?agentId=agent-001');
    const contents = messages.map((message: any) => message.content);
    expect(contents).toEqual(['I am Kim', 'Nice to meet you.', 'Tell me a story']);

    const later = await second.events();
    model.answer('Kim.');
    const { taskId } = await say(second, 'agent-001', 'Who am I?');
    await later.next('agent_progress', data => data.taskId === taskId && data.type === 'complete');
    expect(
      model.requests
        .at(-1)!
        .body.messages.slice(1)
        .map((message: any) => message.content),
    ).toEqual(['I am Kim', 'Nice to meet you.', 'Tell me a story', 'Who am I?']);
  } finally {
    await first.stop('SIGKILL');
    rmSync(dataDir, { recursive: true, force: true, maxRetries: 3 });
  }
});
