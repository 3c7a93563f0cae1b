import { expect, test, vi } from 'vitest';
import { createRuntime } from './runtimeContext.ts';
import { ToolBlockedError } from './toolRegistry.ts';
import type { CallContext, NewSessionEvent, SessionEvent, ToolDefinition } from './types.ts';

const tool = (execute: ToolDefinition['execute'] = () => 'done'): ToolDefinition => ({
  description: 'A tool',
  parameters: { type: 'object' },
  execute,
});
const call = {} as CallContext;

test('a log numbers and dates its events, and hands out copies', () => {
  const { sessions } = createRuntime({ sessions: { clock: () => '2030-01-01T00:00:00.000Z' } });
  sessions.append('a', { type: 'user/message', content: 'one', seq: 7 });
  const second = sessions.append('a', { type: 'user/message', content: 'two' });
  expect(second).toMatchObject({ seq: 2, timestamp: '2030-01-01T00:00:00.000Z' });

  sessions.events('a').pop();
  expect(sessions.events('a').map(event => event.seq)).toEqual([7, 2]);
  sessions.reset('a');
  expect(sessions.events('a')).toEqual([]);
});

test('an event that cannot be persisted is neither kept nor announced', () => {
  const ctx = createRuntime();
  const seen: SessionEvent[] = [];
  ctx.on('session/event', ({ event }) => seen.push(event));

  ctx.sessions.setPersister(() => ({ seq: 40, eventId: 'e-40' }));
  ctx.sessions.append('a', { type: 'user/message', content: 'kept' });
  ctx.sessions.setPersister(() => {
    throw new Error('disk full');
  });
  expect(() => ctx.sessions.append('a', { type: 'user/message', content: 'lost' })).toThrow('disk full');

  expect(seen).toMatchObject([{ content: 'kept', seq: 40, eventId: 'e-40' }]);
  expect(ctx.sessions.events('a')).toEqual(seen);
});

test.each<[string, NewSessionEvent, object]>([
  [
    'pictures without a text',
    { type: 'user/message', images: ['data:a', 'data:b'] },
    {
      role: 'user',
      content: [
        { type: 'text', text: '' },
        { type: 'image_url', image_url: { url: 'data:a' } },
        { type: 'image_url', image_url: { url: 'data:b' } },
      ],
    },
  ],
  [
    'tool calls without a text',
    {
      type: 'assistant/message',
      toolCalls: [{ id: 'c', name: 'read', arguments: '{}' }],
      reasoning: 'Hm.',
      usage: { total_tokens: 3 },
    },
    {
      role: 'assistant',
      content: null,
      reasoning_content: 'Hm.',
      tool_calls: [{ id: 'c', type: 'function', function: { name: 'read', arguments: '{}' } }],
    },
  ],
  [
    'an answer with an empty list of calls',
    { type: 'assistant/message', content: 'Hi', toolCalls: [] },
    { role: 'assistant', content: 'Hi' },
  ],
  [
    'a tool result',
    { type: 'tool/result', toolCallId: 'c', name: 'read', content: 'short', rawContent: 'long', ok: true },
    { role: 'tool', tool_call_id: 'c', content: 'short' },
  ],
])('the model sees %s', (_, event, message) => {
  const { sessions } = createRuntime();
  sessions.append('a', event);
  expect(sessions.deriveMessages('a')).toEqual([message]);
});

test('a replaced tool keeps its place, a removed one loses it, and all go with the context', () => {
  const ctx = createRuntime();
  const names = () => ctx.tools.schemas().map(schema => schema.function.name);
  for (const name of ['a', 'b', 'c']) ctx.tools.register(name, tool());
  ctx.tools.register('a', { ...tool(), description: 'Newer' });
  expect(ctx.tools.schemas()[0]!.function).toMatchObject({ name: 'a', description: 'Newer' });

  ctx.tools.unregister('b');
  expect(ctx.tools.has('b')).toBe(false);
  ctx.tools.register('b', tool());
  expect(names()).toEqual(['a', 'c', 'b']);

  ctx.dispose();
  expect(names()).toEqual([]);
});

test('the first verdict blocks a call; an unknown tool is refused before anybody is asked', async () => {
  const ctx = createRuntime();
  const execute = vi.fn(() => 'ran');
  ctx.tools.register('run', tool(execute));
  const pass = vi.fn(async () => undefined);
  const block = ctx.on('tool/approve', async name => ({ reason: `Not ${name}` }));
  ctx.on('tool/approve', pass);

  await expect(ctx.tools.call('walk', {}, call)).rejects.toThrow('未知工具: walk');
  await expect(ctx.tools.call('run', {}, call)).rejects.toThrow(new ToolBlockedError('Not run'));
  expect(execute).not.toHaveBeenCalled();
  expect(pass).not.toHaveBeenCalled();

  block();
  await expect(ctx.tools.call('run', {}, call)).resolves.toBe('ran');
});

test('a failing listener keeps nobody else from hearing an event', () => {
  const ctx = createRuntime();
  const reported = vi.spyOn(console, 'error').mockImplementation(() => {});
  const heard = vi.fn();
  ctx.on('agent/chunk', () => {
    throw new Error('broken');
  });
  ctx.on('agent/chunk', heard);
  ctx.raise('agent/chunk', { sessionId: 'a', text: 'Hi' });
  expect(heard).toHaveBeenCalledOnce();
  expect(reported).toHaveBeenCalledOnce();
  reported.mockRestore();
});

test('a request carries the newest pictures that it has room for, and names the others, also when the user writes on', () => {
  const { sessions } = createRuntime();
  const photo = (name: string, megabytes: number) => ({
    path: `/${name}`,
    bytes: megabytes * 1024 * 1024,
    mention: `[${name}]`,
  });
  const parts = () =>
    sessions.deriveMessages('a').map(({ content }) => {
      const list = Array.isArray(content) ? content : [{ type: 'text' as const, text: content }];
      return list.map(part => ('text' in part ? part.text : part.image_url.url));
    });
  const older = `data:image/png;base64,${'A'.repeat(2 * 1024 * 1024)}`;
  sessions.append('a', { type: 'user/message', content: 'Old', images: [older] });
  sessions.append('a', { type: 'user/message', content: 'One', images: [photo('a', 9), photo('b', 9)] });
  expect(parts()).toEqual([
    ['Old', older],
    ['One', 'file:///a', 'file:///b'],
  ]);
  sessions.append('a', { type: 'user/message', content: 'Two', images: [photo('c', 9)] });
  const carried = [['Old [图片已省略：一次请求放不下]'], ['One [a]', 'file:///b'], ['Two', 'file:///c']];
  expect(parts()).toEqual(carried);
  sessions.append('a', { type: 'user/message', content: 'And?' });
  expect(parts()).toEqual([...carried, ['And?']]);
});
