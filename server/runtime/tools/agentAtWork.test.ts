/*
 * Plays whole turns of an agent through a started backend, with a scripted model server giving the
 * model's answers. A test sends a message, lets the scripted tool calls run, and reads the outcome
 * from the progress event that ends the turn. Backend, agent, model server and event stream are
 * shared by all tests, so a turn has to be over before the next test begins.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend, waitUntil } from '../../../testing/backend.ts';
import { say, withModel } from '../../../testing/chat.ts';
import type { LiveEvents } from '../../../testing/liveEvents.ts';
import { startMcpServer, stdioServer } from '../../../testing/mcpServer.ts';
import { type ModelServer, type ModelStep, startModelServer } from '../../../testing/modelServer.ts';

let model: ModelServer;
let remote: Awaited<ReturnType<typeof startMcpServer>>;
let backend: TestBackend;
let events: LiveEvents;

// The model server comes first because the backend is started with its settings.
beforeAll(async () => {
  model = await startModelServer();
  remote = await startMcpServer();
  backend = await startBackend(withModel(model));
  events = await backend.events();
});
// If the setup fails halfway, the later variables are still undefined, hence the optional calls.
// The backend goes before the servers it talks to.
afterAll(async () => {
  await backend?.[Symbol.asyncDispose]();
  await remote?.[Symbol.asyncDispose]();
  await model?.close();
});

/**
 * Steps in one array form one answer of the model, so several calls in it are made together.
 */
const call = (name: string, args: object = {}): ModelStep => ({ toolCall: { name, arguments: args } });
/**
 * Errors and cancellations count as ends too: a failed turn then shows by its type instead of
 * leaving the test waiting.
 */
const ended = (taskId: string) =>
  events.next(
    'agent_progress',
    ({ taskId: of, type }) => of === taskId && /^(complete|error|cancelled)$/.test(type),
  );

/** Says something to the agent, whose model gives these answers, and waits for the end of the turn. */
async function ask(text: string, ...answers: (ModelStep[] | string)[]) {
  // The answers must be in place before the message is sent, as the turn may ask the model at
  // once. Each tool result leads to another request, so two rounds of calls need three answers.
  model.answer(...answers);
  const { taskId } = await say(backend, 'agent-001', text);
  const { type, data } = await ended(taskId);
  return { type, response: data.response, results: data.steps?.map((step: any) => step.result) };
}

// In a replacement string of String.replace, $& stands for the matched text and would give "Bread
// eggs". The file must hold the signs as they were sent.
test('edits a file of the user', async () => {
  const file_path = join(backend.dataDir, 'notes.txt');
  writeFileSync(file_path, 'Milk\nBread\n');
  const { response, results } = await ask(
    'Replace the bread by $& eggs',
    [call('read_file', { file_path })],
    [call('edit_file', { file_path, old_string: 'Bread', new_string: '$& eggs' })],
    'Done.',
  );
  expect(response).toBe('Done.');
  expect(results).toEqual([
    '[lines 1-3 of 3; end of file]\nMilk\nBread\n',
    `Successfully edited ${file_path}: replaced 1 occurrence, file now 13 characters`,
  ]);
  expect(readFileSync(file_path, 'utf8')).toBe('Milk\n$& eggs\n');
});

test('is stopped by the user while a script hangs, and goes on with the next message', async () => {
  const marker = join(backend.dataDir, 'started');
  // The shell puts the sleep in the background, creates the marker and then hangs in wait, so the
  // stop meets a running script that has a child process.
  model.answer([call('shell_command', { command: `sleep 60 & touch ${marker}; wait` })]);
  const { taskId } = await say(backend, 'agent-001', 'Run it');
  // Without this the cancellation could come before the command has started.
  await waitUntil(() => existsSync(marker));
  await backend.json(`/api/crewai/chat/cancel/${taskId}`, { method: 'POST' });
  expect(await ended(taskId)).toMatchObject({ type: 'cancelled' });
  expect(await ask('And now?', 'I am here.')).toMatchObject({ type: 'complete', response: 'I am here.' });
});

test('uses MCP servers of both kinds as soon as the user has added them, and no longer', async () => {
  const add = (body: object) => backend.json('/api/crewai/mcp/servers', { body });
  // The two servers greet with different words, so the result tells which of them answered the
  // call to greet.
  const { server } = await add({ name: 'Local', ...stdioServer('Good day') });
  expect(await ask('Greet Ada', [call('greet', { name: 'Ada' })], 'ok')).toMatchObject({
    results: ['Good day, Ada!'],
  });
  await add({ name: 'Remote', transport: 'http', url: `${remote.url}/mcp` });
  await backend.json(`/api/crewai/mcp/servers/${server.id}`, { method: 'DELETE' });
  expect(await ask('Greet Ada', [call('greet', { name: 'Ada' })], 'ok')).toMatchObject({
    results: ['Hello, Ada!'],
  });
});

test('hands work to three helpers at once and reads their results in the same turn', async () => {
  let helpers = 0;
  // Holds back each helper's answer until the third has asked the model. Helpers run one after
  // another would block at the first, and the turn would not complete.
  const allAtWork = Promise.withResolvers<void>();
  // One function answers the agent and its helpers, since their requests come in no fixed order
  // and a queue of answers could reach the wrong one.
  model.answerAlways(({ body }) => {
    const messages = body.messages as { role: string; content: string }[];
    const helper = /^你是 (\w+)，reader/.exec(messages[0]!.content)?.[1];
    if (helper) {
      if (++helpers === 3) allAtWork.resolve();
      return [{ until: allAtWork.promise }, { text: `${helper} has read it.` }];
    }
    // Finished results are looked for before the last message is judged, so that they win over
    // "Waiting.". A request with neither is the first of the turn and gets the three spawn calls.
    const results = messages.filter(({ content }) => content?.startsWith('[后台子 Agent 已完成'));
    if (results.length > 0) return `Results: ${results.length}`;
    if (messages.at(-1)!.role === 'tool') return 'Waiting.';
    return ['one', 'two', 'three'].map(name =>
      call('spawn_agent', {
        name,
        role: 'reader',
        goal: 'read',
        task_description: `Read chapter ${name}.`,
        background: true,
      }),
    );
  });
  const { taskId } = await say(backend, 'agent-001', 'Read three chapters');
  const { type, data } = await ended(taskId);
  expect(type).toBe('complete');
  // Results that come a little apart are read one after another.
  expect(data.response).toMatch(/^Waiting\..*Results: 3$/s);
  const notices = data.segments.filter((segment: any) => segment.type === 'notification');
  const said = notices.map(({ kind, fromName, text }: any) => `${kind} ${fromName}: ${text}`);
  // Helpers may finish in any order, so the lines are sorted, which puts "three" before "two".
  expect(said.sort()).toEqual([
    'subagent one: one has read it.',
    'subagent three: three has read it.',
    'subagent two: two has read it.',
  ]);
});
