import { rmSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { startBackend, waitUntil } from '../../../testing/backend.ts';
import { say, withModel } from '../../../testing/chat.ts';
import { type ModelRequest, type ModelStep, startModelServer } from '../../../testing/modelServer.ts';
import { localMinute } from '../../shared/rules/localTime.ts';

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
  try {
    const events = await first.events();
    // As a new minute begins, the first backend would fire it already.
    const leftOfMinute = 60_000 - (Date.now() % 60_000);
    if (leftOfMinute < 10_000) await sleep(leftOfMinute);
    await say(first, 'agent-001', 'Remind me of the plants');
    const { hook } = await events.next('hook_created');
    expect(hook).toMatchObject({ agentId: 'agent-001', description: 'Plants', enabled: true });
    await events.next('agent_progress', ({ type }) => type === 'complete');
    await first.stop('SIGKILL');

    // The moment is in the minute that has begun, so the next check finds it due.
    await using second = await startBackend({ ...options, dataDir, prepare: undefined });
    const read = async (path: string) => await second.json(path);
    const contents = async (agentId: string): Promise<string[]> =>
      (await read(`/api/messages/history?agentId=${agentId}`)).messages.map((row: any) => row.content);
    await waitUntil(async () => (await contents('agent-002')).includes('Understood.'));
    const [message] = await contents('agent-002');
    expect(message).toMatch(/^\[Agent 间消息 — 来自「Agent agent-001」[\s\S]*\n\nPlease water the plants\.$/);
    expect(await contents('system')).toContain('【Agent agent-001】It is time.');
    await waitUntil(async () => (await read(`/api/hooks/${hook.id}/fires`)).fires[0].status === 'ok');
    const { hooks } = await read('/api/hooks?agentId=CrewAI:agent-001');
    expect(hooks).toMatchObject([{ enabled: false, fireCount: 1, nextFireAt: null }]);
    const refusal = await second.request(`/api/hooks/${hook.id}/resume`, { method: 'POST' });
    expect([refusal.status, await refusal.json()]).toEqual([
      404,
      { success: false, error: expect.stringMatching(/^This is a one-shot trigger that already fired/) },
    ]);
  } finally {
    await first.stop('SIGKILL');
    rmSync(dataDir, { recursive: true, force: true, maxRetries: 3 });
  }
});
