import { rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { startBackend, type TestBackend, waitUntil } from '../../testing/backend.ts';
import { say, withModel } from '../../testing/chat.ts';
import { type ModelRequest, type ModelStep, startModelServer } from '../../testing/modelServer.ts';
import { localMinute } from '../shared/rules/localTime.ts';

const call = (name: string, args: object): ModelStep => ({ toolCall: { name, arguments: args } });

/** Three agents' minds: one sets a reminder, and when it comes, one writes to the other and to the user. */
function think({ body }: ModelRequest) {
  const last = body.messages.at(-1);
  if (last.role === 'tool') return 'Done.';
  const said = JSON.stringify(last.content);
  if (said.includes('本回合由钩子')) {
    return [
      call('send_agent_message', { agent_id: 'agent-002', content: 'Please water the plants.' }),
      call('notify_user', { content: 'It is time.' }),
    ];
  }
  if (!said.includes('Remind me')) return 'Understood.';
  const reminder = {
    description: 'Plants',
    type: 'time',
    at: localMinute(new Date()).replace('T', ' '),
    instruction: 'Have agent-002 water the plants, and tell the user.',
  };
  return [call('register_trigger', reminder)];
}

test('an agent sets a reminder, is woken after a restart, and writes to a colleague and to the user', async () => {
  await using model = await startModelServer();
  model.answerAlways(think);
  const options = withModel(model, { agents: ['agent-001', 'agent-002'] });
  const first = await startBackend(options);
  const { dataDir } = first;
  const again = { ...options, dataDir, prepare: undefined };
  const hooks = async (backend: TestBackend) => (await backend.json('/api/hooks?agentId=agent-001')).hooks;
  try {
    const events = await first.events();
    await say(first, 'agent-001', 'Remind me of the plants');
    const { hook } = await events.next('hook_created');
    expect(hook).toMatchObject({ agentId: 'agent-001', description: 'Plants', enabled: true });
    await events.next('agent_progress', ({ type }) => type === 'complete');
    await first.stop('SIGKILL');

    // The moment is in the minute that has begun, so the next check finds it due.
    const second = await startBackend(again);
    const fires = async (backend: TestBackend) => (await backend.json(`/api/hooks/${hook.id}/fires`)).fires;
    await waitUntil(async () => (await fires(second))[0]?.status === 'ok');
    const later = await second.events();
    const history = async (id: string) =>
      (await second.json(`/api/messages/history?agentId=${id}`)).messages.map((row: any) => row.content);
    await waitUntil(async () => (await history('agent-002')).includes('Understood.'));
    expect((await history('agent-002'))[0]).toMatch(
      /^\[Agent 间消息 — 来自「Agent agent-001」[\s\S]*plants\.$/,
    );
    const { messages } = await second.json('/api/messages/history?agentId=system');
    expect(messages.map((row: any) => row.content)).toContain('【Agent agent-001】It is time.');
    expect(await hooks(second)).toMatchObject([{ enabled: false, fireCount: 1, nextFireAt: null }]);
    later.close();
    await second.stop('SIGKILL');

    await using third = await startBackend(again);
    expect(await fires(third)).toHaveLength(1);
    expect(await hooks(third)).toMatchObject([{ fireCount: 1 }]);
  } finally {
    await first.stop('SIGKILL');
    rmSync(dataDir, { recursive: true, force: true, maxRetries: 3 });
  }
});
