import { beforeAll, expect, test, vi } from 'vitest';
import { startModelServer } from '../../../testing/modelServer.ts';
import { createRuntime } from '../session/runtimeContext.ts';
import { runTurn } from './index.ts';
import type { TurnOptions } from './types.ts';

beforeAll(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

async function play(baseUrl: string, options: Partial<TurnOptions> = {}) {
  const ctx = createRuntime();
  ctx.tools.register('add', {
    description: 'Adds two numbers',
    parameters: { type: 'object' },
    execute: ({ a, b }: { a: number; b: number }) => a + b,
  });
  ctx.sessions.append('s', { type: 'user/message', content: 'What is 2 + 2?' });
  const llm = { baseUrl, apiKey: 'key', model: 'm', official: null, reasoningEffort: null, thinking: null };
  const result = await runTurn(ctx, 's', { llm, llmRetryDelays: [0], ...options });
  return { result, log: ctx.sessions.events('s').slice(1) };
}

test('a turn over HTTP survives a stream cut in the middle of a word', async () => {
  await using model = await startModelServer();
  model.answer(
    [{ reasoning: 'Add them.' }, { toolCall: { name: 'add', arguments: { a: 2, b: 2 } } }],
    [{ text: 'The ans' }, { cut: true }],
    { status: 502, body: '<html>Bad gateway</html>' },
    [{ text: 'The answer is 4.' }],
  );
  const { result, log } = await play(model.baseUrl);
  expect(result).toMatchObject({
    reason: 'stop',
    steps: 2,
    content: 'The answer is 4.',
    thinking: 'Add them.',
  });
  expect(log).toMatchObject([
    { toolCalls: [{ name: 'add', arguments: '{"a":2,"b":2}' }] },
    { content: '4' },
    { content: 'The answer is 4.' },
  ]);
  expect(model.requests).toHaveLength(4);
  expect(model.requests[3]!.body.messages).toEqual(model.requests[1]!.body.messages);
});

test.each([
  ['before its first word', []],
  ['in the middle of its answer', [{ text: 'Well' }]],
])('a cancel closes the connection of a model that is silent %s', async (_, begin) => {
  await using model = await startModelServer();
  const controller = new AbortController();
  model.answer(() => {
    // The beginning has arrived by then, however busy the machine is.
    setTimeout(() => controller.abort(), 500);
    return [...begin, { until: new Promise(() => {}) }];
  });
  const { result } = await play(model.baseUrl, { signal: controller.signal });
  await model.requests[0]!.closed;
  expect(result).toMatchObject({
    reason: 'cancelled',
    steps: 1,
    partial: begin.map(step => step.text).join(''),
  });
});

test('a refused key ends the turn with what the endpoint says', async () => {
  await using model = await startModelServer();
  model.answer({ status: 401, body: { error: { message: 'Incorrect API key provided' } } });
  const { result } = await play(model.baseUrl);
  expect(result).toMatchObject({ reason: 'error', error: expect.stringContaining('Incorrect API key') });
  expect(model.requests).toHaveLength(1);
});
