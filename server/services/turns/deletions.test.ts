/*
 * Starts a backend with a model server of the test's own, and deletes an agent or a crew while the
 * model is still speaking. Both tests wait for the first words, delete, and wait until the model's
 * request is closed. Then they start a new chat and search the events since the deletion for
 * traces of the old work.
 */
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import { startBackend, waitUntil } from '../../../testing/backend.ts';
import { say, withModel } from '../../../testing/chat.ts';
import { startModelServer } from '../../../testing/modelServer.ts';

test('an agent’s work ends with the agent, and no other inherits its name', async () => {
  await using model = await startModelServer();
  await using backend = await startBackend(withModel(model));
  const create = async () => {
    const { agent } = await backend.json('/api/crewai/agents', { body: { name: 'A', role: 'r', goal: 'g' } });
    return agent.id;
  };
  const id = await create();
  const events = await backend.events();
  // The wait keeps the answer open, so that the deletion meets a turn that still runs.
  model.answerAlways([{ text: 'Once upon' }, { wait: 15_000 }]);
  await say(backend, id, 'Tell me a story');
  await events.next('agent_progress', ({ data }) => data.text === 'Once upon');
  // With `preempt: false` this message doesn't break off the story. It has to go with the agent:
  // the two requests counted below are the story and "Hi".
  await say(backend, id, 'And another', { preempt: false });
  await backend.json(`/api/crewai/agents/${id}`, { method: 'DELETE' });
  await model.requests[0]!.closed;
  await events.next('agent_deleted');
  expect(await say(backend, id, 'Still there?')).toMatchObject({ success: false, code: 'AGENT_DELETED' });

  const database = new DatabaseSync(join(backend.dataDir, 'db', 'morlith.db'), { readOnly: true });
  const remembered = () =>
    ['events', 'segments', 'state'].flatMap(table =>
      database.prepare(`SELECT agent_id FROM runtime_context_${table} WHERE agent_id = ?`).all(id),
    );
  // The rows go some time after the event, as forgetting waits until the agent is no longer busy.
  await waitUntil(() => remembered().length === 0);

  const next = await create();
  expect(next).not.toBe(id);
  model.answerAlways('Hello.');
  const { taskId } = await say(backend, next, 'Hi');
  await events.next('agent_progress', data => data.taskId === taskId && data.type === 'complete');
  expect(model.requests).toHaveLength(2);
  const seen = events.all;
  // The deletion was awaited above, so it is found here; an index of -1 would leave just the last
  // event to look at.
  const late = seen.slice(seen.findIndex(({ event }) => event === 'agent_deleted'));
  expect(late.filter(({ data }) => data.agentId === id)).toEqual([]);
  expect((await backend.json(`/api/messages/history?agentId=${next}`)).messages).toHaveLength(2);
});

test('a crew’s run ends with the crew, and none of it shows in a member’s own chat', async () => {
  await using model = await startModelServer();
  // The request that demands JSON gets the decision to discuss; any other gets a speech that stays
  // open.
  model.answerAlways(({ body }) =>
    JSON.stringify(body.messages).includes('只输出 JSON')
      ? '{"action":"discuss"}'
      : [{ text: 'I think' }, { wait: 15_000 }],
  );
  await using backend = await startBackend(withModel(model));
  const events = await backend.events();
  const body = { name: 'Desk', agentIds: ['agent-001'], managerAgentId: 'agent-001' };
  const { crew } = await backend.json('/api/crewai/crews', { body });
  await backend.json(`/api/crewai/crews/${crew.id}/run`, { body: { userInput: 'What do you think?' } });
  await events.next('agent_progress', ({ data }) => data.text === 'I think');
  await backend.json(`/api/crewai/crews/${crew.id}`, { method: 'DELETE' });
  await model.requests.at(-1)!.closed;

  model.answerAlways('Hello.');
  const { taskId } = await say(backend, 'agent-001', 'Hi');
  await events.next('agent_progress', data => data.taskId === taskId && data.type === 'complete');
  const seen = events.all;
  const late = seen.slice(seen.findIndex(({ data }) => data.action === 'deleted'));
  // The new turn of the same agent is let through by its task id. Any other progress would come
  // from the crew's run.
  expect(late.filter(({ event, data }) => event === 'agent_progress' && data.taskId !== taskId)).toEqual([]);
  expect((await backend.json('/api/messages/history?agentId=agent-001')).messages).toHaveLength(2);
});
