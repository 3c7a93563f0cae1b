/*
 * Runs whole backends against a scripted model server, ends them in the middle of a turn and
 * starts another one on the same data directory. What survives is checked from two sides: the
 * history that the page reads, and the messages that the model receives with the next question. A
 * scripted answer that waits 15 seconds holds a turn open, so that the end falls inside it. Since
 * SIGKILL leaves no time to save anything, the tests first wait for the event, model request or
 * database row that proves how far the turn has come.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import { startBackend, waitUntil } from '../../../testing/backend.ts';
import { say, withModel } from '../../../testing/chat.ts';
import { startModelServer, wordsOf } from '../../../testing/modelServer.ts';

test('goes on with the conversation after a crash, through the gateway and with an API key', async () => {
  await using model = await startModelServer();
  // No proxy could reach the gateway, this model or the backend itself.
  const proxy = { NODE_USE_ENV_PROXY: '1', HTTP_PROXY: 'http://127.0.0.1:9' };
  const options = withModel(model, { viaGateway: true, env: { MORLITH_API_KEY: 'secret', ...proxy } });
  const first = await startBackend(options);
  const { dataDir } = first;
  try {
    const events = await first.events();
    // The first question gets the whole sentence; the second gets two words and then a pause that
    // outlasts the kill.
    model.answer('Nice to meet you.', [{ text: 'Once upon' }, { wait: 15_000 }]);
    // The story is asked for only once the first turn is idle, so that the two turns can't overlap
    // and the scripted answers meet their questions in order.
    const idle = (taskId: string) =>
      events.next('agent_progress', data => data.taskId === taskId && data.data.status === 'idle');
    await idle((await say(first, 'agent-001', 'I am Kim')).taskId);
    await say(first, 'agent-001', 'Tell me a story');
    await events.next('agent_progress', ({ data }) => data.text === 'Once upon');
    expect(events.of('llm_proxy_degraded')).toEqual([]);
    const { running } = await first.json('/api/messages/history?agentId=agent-001');
    expect(running).toMatchObject([{ agentId: 'agent-001', segments: [{ text: 'Once upon' }] }]);
    // The page may hear words before they are stored, and only what is in the database outlives
    // the kill.
    const database = new DatabaseSync(join(dataDir, 'db', 'morlith.db'));
    await waitUntil(() => database.prepare('SELECT 1 FROM running_replies').get());
    database.close();
    await first.stop('SIGKILL');

    // Takes over the data directory as the kill left it, with the preparation in the options
    // switched off.
    await using second = await startBackend({ ...options, dataDir, prepare: undefined });
    const { messages } = await second.json('/api/messages/history?agentId=agent-001');
    const contents = messages.map(wordsOf);
    expect(contents).toEqual(['I am Kim', 'Nice to meet you.', 'Tell me a story', 'Once upon']);
    expect(JSON.parse(messages.at(-1).details_json)).toEqual({
      startedAt: running[0].startedAt,
      end: 'cut-off',
    });

    const later = await second.events();
    model.answer('Kim.');
    const { taskId } = await say(second, 'agent-001', 'Who am I?');
    await later.next('agent_progress', data => data.taskId === taskId && data.type === 'complete');
    const { messages: heard } = model.requests.at(-1)!.body;
    // The note on the cut-off reply travels in the same message as the new question; wordsOf
    // leaves it out, which is why the list below shows plain "Who am I?".
    expect(heard.at(-1).content).toContain(
      'Your answer to "Tell me a story" was cut off, as the program ended',
    );
    expect(heard.at(-1).content).not.toContain('stopped');
    expect(heard.slice(1).map(wordsOf)).toEqual([
      'I am Kim',
      'Nice to meet you.',
      'Tell me a story',
      'Once upon',
      'Who am I?',
    ]);
  } finally {
    // Needed when a check fails before the kill above. The second backend is disposed of as the
    // try block ends, so nothing uses the directory by the time it is removed.
    await first.stop('SIGKILL');
    rmSync(dataDir, { recursive: true, force: true, maxRetries: 3 });
  }
});

test('a question whose turn was killed before its first word is not answered', async () => {
  await using model = await startModelServer();
  const options = withModel(model);
  const first = await startBackend(options);
  const { dataDir } = first;
  try {
    model.answer([{ wait: 15_000 }]);
    const { taskId } = await say(first, 'agent-001', 'Are you there?');
    // Once the model has the request, the turn is under way, yet it has no words to keep.
    await waitUntil(() => model.requests.length === 1);
    const { running } = await first.json('/api/messages/history?agentId=agent-001');
    expect(running).toMatchObject([{ taskId, segments: [] }]);
    await first.stop('SIGKILL');
    await using second = await startBackend({ ...options, dataDir, prepare: undefined });
    const { messages } = await second.json('/api/messages/history?agentId=agent-001');
    expect(messages).toHaveLength(1);
    // The question was kept as "waiting"; the restart has to turn that into "dropped", or it would
    // seem to be still in line.
    expect(JSON.parse(messages[0].details_json)).toEqual({ taskId, state: 'dropped' });
  } finally {
    await first.stop('SIGKILL');
    rmSync(dataDir, { recursive: true, force: true, maxRetries: 3 });
  }
});

test('a question has its mark or its reply at any moment at which the backend may be killed', async () => {
  await using model = await startModelServer();
  await using backend = await startBackend(withModel(model));
  const database = new DatabaseSync(join(backend.dataDir, 'db', 'morlith.db'));
  // Makes SQLite fail an update that leaves a message without a state while no running reply is
  // stored. A turn must therefore store its running reply before it clears the question's
  // "waiting" mark; in the opposite order the update aborts, even inside one transaction.
  database.exec(`CREATE TRIGGER unmarked AFTER UPDATE ON message_log
    WHEN json_extract(NEW.details_json, '$.state') IS NULL AND NOT EXISTS (SELECT 1 FROM running_replies)
    BEGIN SELECT RAISE(ABORT, 'nothing tells of this question'); END`);
  database.close();
  const events = await backend.events();
  const { taskId } = await say(backend, 'agent-001', 'Are you there?');
  // Accepts an error as an end too, so that a turn broken by the trigger fails the check below
  // instead of running into a timeout.
  const isEnd = ({ type }: any) => type === 'complete' || type === 'error';
  const end = await events.next('agent_progress', event => event.taskId === taskId && isEnd(event));
  expect(end.type).toBe('complete');
});

test('keeps what was said when its terminal is closed in the middle of replies', async () => {
  await using model = await startModelServer();
  // The crew's manager is recognised by the demand for JSON in its prompt and decides at once;
  // other requests get a reply that hangs after two words.
  model.answerAlways(({ body }) =>
    JSON.stringify(body.messages).includes('只输出 JSON')
      ? '{"action":"discuss"}'
      : [{ text: 'Once upon' }, { wait: 15_000 }],
  );
  await using backend = await startBackend(withModel(model));
  const events = await backend.events();
  const body = { name: 'Desk', agentIds: ['agent-001'], managerAgentId: 'agent-001' };
  const { crew } = await backend.json('/api/crewai/crews', { body });
  await say(backend, 'agent-001', 'Tell me a story');
  await events.next('agent_progress', ({ data }) => data.text === 'Once upon');
  await backend.json(`/api/crewai/crews/${crew.id}/run`, { body: { userInput: 'And you?' } });
  // The agent's own chat says the same words, so only the crew id tells the two replies apart.
  await events.next('agent_progress', ({ crewId, data }) => crewId && data.text === 'Once upon');
  expect(await backend.stop('SIGHUP')).toBe(0);

  await using again = await startBackend({ dataDir: backend.dataDir });
  const lastWords = async (query: string) =>
    (await again.json(`/api/messages/history?${query}`)).messages.at(-1).content;
  expect(await lastWords('agentId=agent-001')).toBe('Once upon');
  expect(await lastWords(`crewId=${crew.id}`)).toBe('Once upon');
});

test.each([
  ['its manager decides', false, { state: 'dropped' }],
  ['a member speaks', true, {}],
])(
  'of a crew that is killed while %s, the question has a word and the members remember nothing',
  async (_when, isSpeaking, mark) => {
    await using model = await startModelServer();
    const options = withModel(model);
    await using killed = await startBackend(options);
    const events = await killed.events();
    const body = { name: 'Desk', agentIds: ['agent-001'], managerAgentId: 'agent-001' };
    const { crew } = await killed.json('/api/crewai/crews', { body });
    if (isSpeaking) model.answer('{"action":"discuss"}');
    // Without a speaker, the manager's own request is the one that hangs, so the crew is killed
    // before anyone has a word.
    model.answerAlways([...(isSpeaking ? [{ text: 'Once upon' }] : []), { wait: 15_000 }]);
    const { taskId } = await killed.json(`/api/crewai/crews/${crew.id}/run`, {
      body: { userInput: 'Well?' },
    });
    const question = {
      from: 'dashboard',
      to: crew.id,
      type: 'crew_chat',
      content: 'Well?',
      shown: { taskId },
    };
    await killed.json('/api/messages', { body: question });
    if (isSpeaking) {
      await events.next('agent_progress', ({ data }) => data.text === 'Once upon');
      const database = new DatabaseSync(join(killed.dataDir, 'db', 'morlith.db'));
      // A row may exist before it holds any words, so its text is checked, not just its presence.
      const isKept = database.prepare(`SELECT 1 FROM running_replies WHERE segments_json LIKE '%Once upon%'`);
      await waitUntil(() => isKept.get());
      database.close();
    }
    await killed.stop('SIGKILL');

    await using again = await startBackend({ ...options, dataDir: killed.dataDir, prepare: undefined });
    const { messages } = await again.json(`/api/messages/history?crewId=${crew.id}`);
    expect(messages.map(wordsOf)).toEqual(['Well?', ...(isSpeaking ? ['Once upon'] : [])]);
    expect(JSON.parse(messages[0].details_json)).toEqual({ taskId, ...mark });
    model.answerAlways('Hello.');
    const later = await again.events();
    const { taskId: own } = await say(again, 'agent-001', 'Who are you?');
    await later.next('agent_progress', data => data.taskId === own && data.type === 'complete');
    // A cut reply with a crew id is skipped when conversations are restored, so "Once upon" stays
    // in the crew's history and out of the agent's own chat.
    const heard = model.requests.at(-1)!.body.messages.slice(1);
    expect(heard.map(wordsOf)).toEqual(['Who are you?']);
  },
);
