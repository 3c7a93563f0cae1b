import { setTimeout as sleep } from 'node:timers/promises';
import { beforeAll, describe, expect, test, vi } from 'vitest';
import { playTurn } from '../../../testing/scriptedTurn.ts';
import type { CallContext, ToolExchange } from '../session/types.ts';
import type { InboxMessage, JoinedResult, TurnInbox } from './types.ts';

beforeAll(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

const dropped = new Error('terminated');
const http = (status: number, message: string) => Object.assign(new Error(message), { status });

test('a turn runs the tools that the model calls and ends with its answer', async () => {
  const read = vi.fn(async ({ path }) => ({ path, lines: 3 }));
  const { result, log, model, events } = await playTurn(
    [
      [{ reasoning: 'Let me look.' }, 'Reading.', { call: 'read', args: { path: 'a.txt' } }],
      ['It has ', 'three lines.'],
    ],
    { tools: { read }, toolMeta: { agentId: 'a1', taskId: 't1' }, spawnDepth: 1 },
  );

  expect(result).toMatchObject({
    reason: 'stop',
    finishReason: 'stop',
    steps: 2,
    llmCalls: 2,
    content: 'Reading.\n\nIt has three lines.',
    thinking: 'Let me look.',
    usage: { prompt_tokens: 20 },
    trail: [{ kind: 'tool', name: 'read', params: '{"path":"a.txt"}', ok: true }],
  });
  expect(log).toMatchObject([
    {
      type: 'assistant/message',
      content: 'Reading.',
      reasoning: 'Let me look.',
      toolCalls: [{ id: 'call_1', name: 'read' }],
    },
    { type: 'tool/result', toolCallId: 'call_1', content: '{"path":"a.txt","lines":3}', ok: true },
    { type: 'assistant/message', content: 'It has three lines.' },
  ]);
  expect(read).toHaveBeenCalledWith(
    { path: 'a.txt' },
    expect.objectContaining({ sessionId: 's', step: 1, spawnDepth: 1, subagentAutoDeliver: false }),
  );
  expect(model.requests[1]!.messages.map(message => message.role)).toEqual([
    'system',
    'user',
    'assistant',
    'tool',
  ]);
  expect(events.map(([name]) => name)).toEqual([
    'agent/step-started',
    'agent/reasoning-chunk',
    'agent/chunk',
    'agent/tool-pending',
    'agent/tool-started',
    'agent/tool-finished',
    'agent/step-started',
    'agent/chunk',
    'agent/chunk',
    'agent/turn-finished',
  ]);
  expect(events.every(([, payload]) => 'meta' in payload && payload.meta?.taskId === 't1')).toBe(true);
});

test('a failing, blocked, unknown or cut tool call becomes a result that the model can react to', async () => {
  const { result, log, heard } = await playTurn(
    [
      [
        { call: 'fail' },
        { call: 'blocked' },
        { call: 'unknown' },
        { call: 'write', args: '{"text":"cut in the mid' },
      ],
      'I see.',
    ],
    {
      tools: {
        fail: () => Promise.reject(new Error('no such file')),
        blocked: () => 'ran',
        write: () => 'ran',
      },
      prepare: ctx =>
        ctx.on('tool/approve', name => (name === 'blocked' ? { reason: 'not allowed' } : undefined)),
    },
  );
  expect(log.filter(event => event.type === 'tool/result')).toMatchObject([
    { content: '工具执行失败: no such file', ok: false },
    { content: '工具被拦截: not allowed', ok: false },
    { content: '工具执行失败: 未知工具: unknown', ok: false },
    { content: expect.stringMatching(/^工具参数 JSON 解析失败: .*重新发起工具调用。$/), ok: false },
  ]);
  expect(heard('agent/tool-finished').every(({ error }) => error)).toBe(true);
  expect(result.trail.map(entry => entry.ok)).toEqual([false, false, false, false]);
  expect(result).toMatchObject({ reason: 'stop', content: 'I see.' });
});

const CUT = /截断.*请缩小/;
test.each<[args: string, expected: RegExp | object, finish?: string]>([
  ['{"text":"one\ntwo\tthree \\n"}', { text: 'one\ntwo\tthree \n' }],
  [JSON.stringify('{"text":"a"}'), { text: 'a' }],
  ['{"text":"She said "tea", twice"}', /position 19: \{"text":"She said " ▶ tea", twice"\}.*无需缩小/],
  ['{"text":"5" wide"}', /position 12: /],
  ['{"text":"C:\\tea\\"}', /无需缩小/],
  ['{"text":red}', /Unexpected token 'r'.*无需缩小/],
  ['["a"]', /必须是一个 JSON 对象/],
  ['{"text":"a\nb', CUT],
  ['{"text":"a","more":[', CUT],
  ['{"text":"She said "tea', CUT, 'length'],
  ['', CUT, 'length'],
])('arguments like %j are read as %s', async (args, expected, finish = 'tool_calls') => {
  const write = vi.fn(() => 'ran');
  const { log } = await playTurn([[{ call: 'write', args }, { finish }], 'Done.'], { tools: { write } });
  const result = log.find(event => event.type === 'tool/result');
  if (expected instanceof RegExp) {
    expect(result?.content).toMatch(expected);
    expect(write).not.toHaveBeenCalled();
  } else expect(write).toHaveBeenCalledWith(expected, expect.anything());
});

test('a tool of an outside server gets an id with all its digits, however the call is written', async () => {
  const args =
    '{"id":9007199254740993,"ids":[-12345678901234567890],"count":2.5,"text":"12345678901234567890"}';
  const tools = { remove: (given: object) => JSON.stringify(given) };
  for (const call of [
    [{ call: 'remove', args }],
    [{ call: 'remove', args: JSON.stringify(args) }],
    `{"tool":"remove","arguments":${args}}`,
  ]) {
    const { log, heard } = await playTurn([call, 'Done.'], { tools });
    expect(log.find(event => event.type === 'tool/result')?.content).toBe(args);
    expect(heard('agent/tool-started')[0]!.args).toMatchObject({ id: '9007199254740993' });
  }
});

test('whatever decides about a call or tells of it goes by what the tool understands', async () => {
  const approve = vi.fn();
  const execute = vi.fn(() => 'Sent');
  const readArguments = ({ to, ...others }: Record<string, unknown>) => {
    if (others.strange) throw new Error('there is no strange');
    return { agent_id: to };
  };
  const calls = [
    { call: 'send', args: { to: 'ann' } },
    { call: 'send', args: { to: 'ann', strange: 1 } },
  ];
  const { result, heard } = await playTurn([calls, 'Done.'], {
    prepare(ctx) {
      ctx.tools.register('send', { description: '', parameters: {}, readArguments, execute });
      ctx.on('tool/approve', approve);
    },
  });
  const understood = { agent_id: 'ann' };
  expect(approve.mock.calls).toEqual([['send', understood, expect.anything()]]);
  expect(execute.mock.calls).toEqual([[understood, expect.anything()]]);
  expect(heard('agent/tool-started')[0]!.args).toEqual(understood);
  expect(result.trail).toMatchObject([
    { params: JSON.stringify(understood), ok: true },
    { result: 'Error: there is no strange', ok: false },
  ]);
});

test('a tool learns which results the model had in view, though their ids begin anew in every step', async () => {
  const exchanges: ToolExchange[] = [];
  const seen: boolean[][] = [];
  const look = (_: object, { exchange, hasInView }: CallContext) => {
    seen.push(exchanges.map(hasInView));
    return `Look ${exchanges.push(exchange)}`;
  };
  const twice = [{ call: 'look' }, { call: 'look' }];
  await playTurn([twice, twice, 'Done.'], { tools: { look } });
  expect(seen).toEqual([[], [false], [true, true], [true, true, false]]);
});

test('what an agent does in a browser is told, logged and answered without secrets', async () => {
  const agent_browser_open = vi.fn(({ url }) => ({ url, cookies: ['c=secret'] }));
  const url = 'https://ada:secret@shop.test/cart?key=secret';
  const action = { action: 'navigate', url };
  const calls = [
    { call: 'agent_browser_open', args: { url } },
    { call: 'agent_browser_act', args: { action } },
    { call: 'agent_browser_act', args: { action_json: action } },
  ];
  const turn = await playTurn([calls, 'Done.'], {
    tools: { agent_browser_open, agent_browser_act: () => 'ok' },
  });
  expect(agent_browser_open).toHaveBeenCalledWith({ url }, expect.anything());
  expect(JSON.stringify([turn.events, turn.log, turn.result])).not.toContain('secret');
  expect(turn.result.trail[0]!.result).toBe('{"url":"https://shop.test/cart"}');
});

test('a call that the model wrote into its text is run and cut out of the text', async () => {
  const read = vi.fn(() => 'ok');
  const written = 'One moment.\n{"tool": "read", "arguments": {"path": "a"}}\n';
  const { log, heard, result } = await playTurn([written, 'Done.'], { tools: { read } });

  expect(read).toHaveBeenCalledWith({ path: 'a' }, expect.anything());
  expect(heard('agent/content-replaced')).toMatchObject([{ previous: written, content: 'One moment.' }]);
  expect(log[0]).toMatchObject({ content: 'One moment.', toolCalls: [{ name: 'read' }] });
  expect(result.content).toBe('One moment.\n\nDone.');
});

describe('a failing model stream', () => {
  test('is tried again, and the cut text is written anew', async () => {
    const { result, log, heard } = await playTurn([
      [{ reasoning: 'First.' }, 'The ans', { fail: dropped }],
      [{ fail: http(503, 'overloaded') }],
      [{ reasoning: 'Second.' }, 'The answer is 4.'],
    ]);
    expect(log).toMatchObject([{ content: 'The answer is 4.', reasoning: 'Second.' }]);
    expect(result).toMatchObject({ content: 'The answer is 4.', thinking: 'First.Second.', llmCalls: 1 });
    expect(heard('agent/llm-retry')).toMatchObject([
      { attempt: 1, maxAttempt: 9, delayMs: 0, hasPartial: true, error: 'terminated' },
      { attempt: 2, hasPartial: false, error: 'overloaded' },
    ]);
  });

  test.each([
    ['an error that a second attempt cannot mend', http(400, 'Unterminated string'), 1],
    ['an account without credit', http(429, 'insufficient_quota'), 1],
    ['the tenth failure', http(429, 'slow down'), 10],
  ])('ends the turn after %s', async (_, fail, attempts) => {
    const { result, model, heard, log } = await playTurn([{ fail }]);
    expect(model.requests).toHaveLength(attempts);
    expect(result).toMatchObject({ reason: 'error', error: fail.message, steps: 1 });
    expect(heard('agent/error')).toMatchObject([{ error: fail.message }]);
    expect(heard('agent/turn-finished')).toEqual([]);
    expect(log).toEqual([]);
  });

  test('that fell silent is given up only when the network is gone', async () => {
    const answers = [true, false];
    const networkProbe = vi.fn(async () => answers.shift()!);
    const { result, heard, model } = await playTurn([['Well', { silence: true }], 'Well, yes.'], {
      networkProbe,
      streamSilenceDiagnoseMs: 20,
    });
    expect(networkProbe).toHaveBeenCalledTimes(2);
    expect(heard('agent/llm-retry')).toMatchObject([
      { error: 'stream silent over 0s 且外网探测不可达（判定网络中断）' },
    ]);
    expect(result.content).toBe('Well, yes.');
    expect(model.open()).toBe(0);
  });
});

test('an endpoint that demands earlier reasoning gets it, then and from the start afterwards', async () => {
  const demand = http(400, 'The reasoning_content in the thinking mode must be passed back to the API.');
  const llm = { baseUrl: 'http://strict.test/v1', apiKey: 'k', model: 'm', official: null } as never;
  const prepare = (ctx: any) => {
    ctx.sessions.append('s', { type: 'assistant/message', content: 'Earlier.' });
    ctx.sessions.append('s', { type: 'user/message', content: 'Go on.' });
  };
  const answer = (request: any) =>
    request.messages.some((m: any) => m.role === 'assistant' && !m.reasoning_content)
      ? { fail: demand }
      : 'Fine.';
  const first = await playTurn([answer], { llm, prepare });
  const second = await playTurn([answer], { llm, prepare });
  expect([first.result.content, second.result.content]).toEqual(['Fine.', 'Fine.']);
  expect([first.model.requests.length, second.model.requests.length]).toEqual([2, 1]);
  expect(first.heard('agent/llm-retry')).toEqual([]);
});

test('a picture that the model refuses blocks only the message that it came with', async () => {
  const image = 'data:image/png;base64,AA==';
  const answer = ({ messages }: any) => {
    if (JSON.stringify(messages).includes(image)) return { fail: http(400, 'unknown variant `image_url`') };
    return messages.at(-1).role === 'tool' ? 'Fine.' : { call: 'look' };
  };
  const play = (...contents: object[]) =>
    playTurn([answer], {
      tools: { look: () => 'ok' },
      prepare: ctx => {
        for (const event of contents) ctx.sessions.append('s', { type: 'user/message', ...event });
      },
    });
  const picture = { content: 'Look', images: [image] };
  expect((await play(picture)).result).toMatchObject({
    reason: 'error',
    error: expect.stringContaining('image_url'),
  });
  const { result, model } = await play(picture, { content: 'Never mind' });
  expect(result.content).toBe('Fine.');
  expect(model.requests.map(({ messages }) => messages.at(2)!.content)).toEqual([
    [{ type: 'text', text: 'Look' }, expect.anything()],
    'Look\n[图片已省略：当前模型无法接收]',
    'Look\n[图片已省略：当前模型无法接收]',
  ]);
});

describe('a cancelled turn', () => {
  const cases: [string, (cancel: () => void) => Parameters<typeof playTurn>, object, object[]][] = [
    [
      'before it starts',
      cancel => {
        cancel();
        return [['Hello.']];
      },
      { steps: 0, partial: '' },
      [],
    ],
    [
      'while the model writes',
      cancel => [[['Hel', { run: () => setTimeout(cancel) }, { silence: true }]]],
      { steps: 1, partial: 'Hel' },
      [{ type: 'assistant/message', content: 'Hel' }],
    ],
    [
      'while it waits to try again',
      cancel => [
        [['Hel', { run: () => setTimeout(cancel, 20) }, { fail: dropped }]],
        { llmRetryDelays: [3_600_000] },
      ],
      { steps: 1, partial: 'Hel' },
      [{ type: 'assistant/message', content: 'Hel' }],
    ],
    [
      'while a tool runs',
      cancel => [
        [['Go.', { call: 'stop' }, { call: 'other' }, { call: 'other' }]],
        { tools: { stop: () => cancel() ?? 'stopped by itself', other: () => 'ran' } },
      ],
      { steps: 1, partial: 'Go.' },
      [
        { type: 'assistant/message' },
        { content: 'stopped by itself', ok: true },
        { content: '已取消', ok: false },
        { content: '已取消', ok: false },
      ],
    ],
    [
      'while it waits for a sub-agent',
      cancel => [
        ['Waiting.'],
        {
          toolMeta: { agentId: 'a', taskId: 't' },
          subagents: {
            join: async () => cancel() ?? { joined: true, results: [] },
            cancelParent: () => {},
          },
        },
      ],
      { steps: 1, partial: 'Waiting.' },
      [{ type: 'assistant/message', content: 'Waiting.' }],
    ],
    [
      'while the model decides on another window',
      cancel => [
        [{ call: 'work' }, { run: cancel }],
        { tools: { work: () => 'ok' }, maxIterations: 1, renewableBudget: true },
      ],
      { steps: 1 },
      [{ type: 'assistant/message' }, { type: 'tool/result' }, { type: 'system/message' }],
    ],
    [
      'while it writes its forced report',
      cancel => [
        [
          ['Start.', { call: 'work' }],
          ['Done: ', { run: cancel }, 'never read'],
        ],
        { tools: { work: () => 'ok' }, maxIterations: 1 },
      ],
      { steps: 1, partial: 'Start.' },
      [
        { type: 'assistant/message' },
        { type: 'tool/result' },
        { type: 'system/message' },
        { type: 'assistant/message', content: 'Done: ' },
      ],
    ],
  ];
  test.each(cases)('%s ends at once and keeps what was written', async (_, play, ending, logged) => {
    const controller = new AbortController();
    const [answers, options] = play(() => controller.abort());
    const { result, log, model } = await playTurn(answers, { ...options, signal: controller.signal });
    expect(result).toMatchObject({ reason: 'cancelled', ...ending });
    expect(log).toMatchObject(logged);
    expect(model.open()).toBe(0);
  });
});

describe('a model that repeats itself', () => {
  const look = (args: string) => ({ call: 'look', args });

  test('is warned at the third and stopped at the sixth same call, however its arguments are written', async () => {
    const tool = vi.fn(() => 'nothing new');
    const { result, log } = await playTurn(
      [
        [look('{"a":1,"b":{"c":2,"d":3}}'), look('{"b":{"d":3,"c":2},"a":1}')],
        [look('{ "a": 1, "b": { "c": 2, "d": 3 } }'), look('{"a":1,"b":{"c":2,"d":3}}')],
        [look('{"a":1,"b":{"c":2,"d":3}}'), look('{"a":1,"b":{"c":2,"d":3}}'), { call: 'other' }],
        'I was stuck.',
      ],
      { tools: { look: tool }, renewableBudget: true },
    );
    expect(tool).toHaveBeenCalledTimes(5);
    expect(result).toMatchObject({ reason: 'loop-breaker', steps: 3, content: 'I was stuck.' });
    const texts = log.map(event => event.content ?? '');
    expect(texts.findIndex(text => text.startsWith('[重复调用警告]'))).toBe(4);
    expect(texts.filter(text => text.startsWith('已跳过'))).toHaveLength(2);
    expect(texts.at(-3)).toMatch(/^\[系统\] 检测到同一工具/);
    expect(texts.at(-2)).toMatch(/^【步数预算用尽，现在必须收尾】/);
  });

  test('goes on with the next of several long ids', async () => {
    const tool = vi.fn(() => 'removed');
    const calls = [0, 1, 2, 3, 4, 5].map(digit => look(`{"id":123456789012345678${digit}}`));
    await playTurn([calls, 'Done.'], { tools: { look: tool } });
    expect(tool).toHaveBeenCalledTimes(6);
  });

  test('goes on when another call comes in between', async () => {
    const five = Array.from({ length: 5 }, () => look('{}'));
    const { result } = await playTurn([[...five, look('{"a":1}'), ...five], 'Done.'], {
      tools: { look: () => 'ok' },
    });
    expect(result).toMatchObject({ reason: 'stop', content: 'Done.' });
  });

  test('is stopped at its first call when an earlier turn had left it at the brink', async () => {
    const first = await playTurn([Array.from({ length: 5 }, () => look('{}')), 'Out of budget.'], {
      tools: { look: () => 'ok' },
      maxIterations: 1,
      renewableBudget: true,
    });
    const notice = first.heard('agent/notification').at(-1)!.notification;
    expect(notice).toMatchObject({ kind: 'budget_exhausted', continuation: { repeatCount: 5 } });

    const tool = vi.fn(() => 'ok');
    const second = await playTurn([look('{}'), 'Stuck.'], {
      tools: { look: tool },
      initialLoopGuard: notice.continuation,
    });
    expect(second.result.reason).toBe('loop-breaker');
    expect(tool).not.toHaveBeenCalled();
  });
});

describe('a budget window', () => {
  let count = 0;
  const work = () => ({ call: 'work', args: { n: count++ } });
  const tools = { work: () => 'ok' };

  test('that ends makes the model report what is done and what is left', async () => {
    const { result, log, model, heard } = await playTurn(
      [...Array.from({ length: 7 }, () => work), ['已完成：', '七步。']],
      { tools, maxIterations: 7, toolMeta: { taskId: 't' } },
    );
    expect(result).toMatchObject({
      reason: 'max-iterations',
      steps: 7,
      content: '已完成：七步。',
      llmCalls: 8,
    });
    expect(model.requests.at(-1)!.tools).toEqual([]);
    const warning = log.findIndex(event => event.content?.startsWith('[Tool Call Budget Warning]'));
    expect(log[warning]!.content).toContain('剩余 5 步');
    expect(log.slice(0, warning).filter(event => event.type === 'tool/result')).toHaveLength(2);
    expect(heard('agent/notification')).toEqual([]);
  });

  test('that has ended does not keep the next turn from its tools', async () => {
    const first = await playTurn([work, 'Report.'], { tools, maxIterations: 1 });
    const next = await playTurn(['Going on.'], {
      prepare: ({ sessions }) => {
        for (const event of first.log) sessions.append('s', event);
        sessions.append('s', { type: 'user/message', content: '继续' });
      },
    });
    const [request] = next.model.requests;
    expect(request!.messages.map(({ role }) => role).join()).toBe(
      'system,user,assistant,tool,assistant,user',
    );
  });

  test('is renewed as often as the model asks for another one', async () => {
    const renew = { call: 'request_tool_budget', args: {} };
    const { result, heard, model, log } = await playTurn(
      [work, work, renew, work, work, renew, work, 'Done.'],
      { tools, maxIterations: 2, renewableBudget: true, toolMeta: { taskId: 't' } },
    );
    expect(result).toMatchObject({ reason: 'stop', steps: 6, content: 'Done.', llmCalls: 8 });
    expect(heard('agent/notification').map(({ notification }) => notification.id)).toEqual([
      'budget-renewed-t-2',
      'budget-renewed-t-4',
    ]);
    expect(model.requests[2]!.tools!.map(tool => tool.function.name)).toEqual(['request_tool_budget']);
    expect(log.filter(event => event.content?.startsWith('申请已受理'))).toHaveLength(2);
  });

  test.each([
    ['with a reason', [{ call: 'request_tool_budget', args: { reason: 'more' } }]],
    ['twice at once', [{ call: 'request_tool_budget' }, { call: 'request_tool_budget' }]],
    ['beside other work', [{ call: 'work' }]],
    ['in words only', ['Please.']],
  ])('is not renewed for a model that asks %s', async (_, request) => {
    const { result, heard, log } = await playTurn([work, request, 'Report.'], {
      tools,
      maxIterations: 1,
      renewableBudget: true,
      toolMeta: { taskId: 't' },
    });
    expect(result).toMatchObject({ reason: 'max-iterations', steps: 1, content: 'Report.' });
    expect(log.filter(event => event.content?.startsWith('申请未受理'))).toHaveLength(
      request.filter(step => typeof step !== 'string').length,
    );
    expect(heard('agent/notification')).toMatchObject([
      { notification: { id: 'budget-exhausted-t-1', steps: 1, windowSize: 1 } },
    ]);
  });

  test('ends with the text of the turn when the report fails', async () => {
    const { result } = await playTurn([['Started.', work()], { fail: dropped }], { tools, maxIterations: 1 });
    expect(result).toMatchObject({ reason: 'max-iterations', content: 'Started.', steps: 1 });
    expect(result.error).toBeUndefined();
  });
});

describe('what arrives while a turn runs', () => {
  function inboxOf(waiting: InboxMessage[]): TurnInbox & { closed: boolean } {
    return {
      closed: false,
      drain: consume => {
        const [next] = waiting;
        if (!next || !consume(next, `d-${next.content}`)) return false;
        waiting.shift();
        return true;
      },
      close() {
        this.closed = true;
      },
    };
  }
  const display = { kind: 'trigger', text: 'Card', timestamp: '2030-01-01T00:00:00.000Z' } as const;

  test('a message that comes with the last answer is answered too, in the same step', async () => {
    const waiting: InboxMessage[] = [];
    const inbox = inboxOf(waiting);
    const arrive = () => void waiting.push({ content: 'short', modelContent: 'News.', display });
    const { result, log, heard } = await playTurn([['Bye.', { run: arrive }], 'Oh, news.'], { inbox });
    expect(result).toMatchObject({ steps: 1, llmCalls: 2, content: 'Bye.\n\nOh, news.' });
    expect(log[1]).toMatchObject({
      type: 'system/message',
      content: 'News.',
      notification: { id: 'd-short', kind: 'trigger', text: 'Card' },
    });
    expect(heard('agent/notification-consumed')).toMatchObject([{ deliveryId: 'd-short' }]);
    expect(inbox.closed).toBe(true);
  });

  test('a message that is too large beside a finished reply leaves it alone, and waits', async () => {
    const waiting: InboxMessage[] = [];
    const inbox = inboxOf(waiting);
    const arrive = () => void waiting.push({ content: '字'.repeat(7000) });
    const reply = '答'.repeat(3000);
    const { result, model } = await playTurn([[reply, { run: arrive }]], { inbox, contextLimit: 8000 });
    expect(result).toMatchObject({ reason: 'stop', content: reply });
    expect(model.requests).toHaveLength(1);
    expect(waiting).toHaveLength(1);
    expect(inbox.closed).toBe(true);
  });

  test('a message whose event cannot be stored stays in the inbox', async () => {
    const waiting: InboxMessage[] = [{ content: 'precious' }];
    const inbox = inboxOf(waiting);
    const prepare = (ctx: any) =>
      ctx.sessions.setPersister(() => {
        throw new Error('disk full');
      });
    await expect(playTurn(['Hi.'], { inbox, prepare })).rejects.toThrow('disk full');
    expect(waiting).toHaveLength(1);
    expect(inbox.closed).toBe(true);
  });

  test('the turn waits for its sub-agents and reads their results before it ends', async () => {
    const results: JoinedResult[] = [{ deliveryId: 'subagent-1', content: 'Found it.', display }];
    const cancelParent = vi.fn();
    const join = vi.fn(async (_agent, _task, { onWait }) => {
      if (results.length === 0) return { joined: false, results: [] };
      onWait(1);
      await sleep(1);
      return { joined: true, results: results.splice(0) };
    });
    const { result, log, heard } = await playTurn(['Waiting.', 'Here it is.'], {
      toolMeta: { agentId: 'a', speakerId: 'b', taskId: 't' },
      subagents: { join, cancelParent },
    });
    expect(result).toMatchObject({ steps: 1, content: 'Waiting.\n\nHere it is.' });
    expect(log.map(event => event.content)).toEqual(['Waiting.', 'Found it.', 'Here it is.']);
    expect(heard('agent/subagent-progress').map(({ subagent }) => subagent)).toEqual([
      { id: 'wait-t', status: 'waiting', count: 1 },
      { id: 'wait-t', status: 'joined' },
    ]);
    expect(heard('agent/notification')).toMatchObject([
      { notification: { id: 'subagent-1', content: 'Found it.', pending: false } },
    ]);
    expect(join).toHaveBeenCalledWith('b', 't', expect.anything());
    expect(cancelParent).toHaveBeenCalledWith('b', 't');
  });
});
