import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, describe, expect, test, vi } from 'vitest';
import { isRetryableStreamError, streamChat } from '../server/runtime/llm/index.ts';
import { retryReasonOf } from '../server/runtime/llm/modelErrors.ts';
import type { LlmRequest, LlmStreamChunk } from '../server/runtime/llm/types.ts';
import type { RetryReason } from '../server/shared/records/chat.ts';
import { anthropic, gemini, openAi } from '../testing/modelProtocols.ts';
import {
  type ModelAnswer,
  type ModelRequest,
  type ModelServer,
  startModelServer,
} from '../testing/modelServer.ts';
import type { ModelParameters } from './configFile.ts';
import { createGateway } from './server.ts';

const KEY = 'sk-vendor-secret';
const vendors: Record<string, ModelServer> = {
  openai: await startModelServer(openAi),
  anthropic: await startModelServer(anthropic),
  gemini: await startModelServer(gemini),
};
const models = new Map<string, ModelParameters>(
  Object.entries(vendors).map(([prefix, { baseUrl }]) => [
    prefix,
    { model: `${prefix}/m-1`, api_key: KEY, api_base: baseUrl, extra_headers: { 'X-Team': 'a' } },
  ]),
);
models.set('effort', { ...models.get('openai')!, allowed_openai_params: ['reasoning_effort'] });
models.set('old', { ...models.get('anthropic')!, model: 'anthropic/m-0' });
models.set('mistyped', { model: 'openai/m-1', api_key: '密钥', api_base: 'http://127.0.0.1:1' });
models.set('closed', { model: 'openai/m-1', api_key: KEY, api_base: 'http://127.0.0.1:1/v1' });
models.set('homeless', { model: 'somebody/m-1', api_key: KEY });

/** It stands before all that isn't on this computer, and takes no password. */
const proxy = createServer().on('connect', (_req, socket) => {
  socket.end('HTTP/1.1 407 Proxy Authentication Required\r\n\r\n');
});
await once(proxy.listen(0, '127.0.0.1'), 'listening');
vi.stubEnv('https_proxy', `http://me:wrong@127.0.0.1:${(proxy.address() as AddressInfo).port}`);
for (const name of ['openai', 'anthropic', 'gemini']) {
  models.set(`far ${name}`, { model: `${name}/m-1`, api_key: KEY, api_base: 'https://vendor.test/v1' });
}

vi.spyOn(console, 'log').mockReturnValue();
const logged: string[] = [];
vi.spyOn(console, 'error').mockImplementation((...values) => void logged.push(values.join(' ')));
const gateway = createGateway({ masterKey: 'master', models }).listen(0, '127.0.0.1');
await once(gateway, 'listening');
const baseUrl = `http://127.0.0.1:${(gateway.address() as AddressInfo).port}/v1`;

afterAll(async () => {
  gateway.closeAllConnections();
  gateway.close();
  proxy.close();
  vi.unstubAllEnvs();
  await Promise.all(Object.values(vendors).map(vendor => vendor.close()));
});

const request = (model: string, members: Partial<LlmRequest> = {}): LlmRequest => ({
  baseUrl,
  apiKey: 'master',
  model,
  official: null,
  reasoningEffort: null,
  thinking: null,
  messages: [{ role: 'user', content: 'Hi' }],
  ...members,
});
const ask = (model: string, members?: Partial<LlmRequest>): Promise<LlmStreamChunk[]> =>
  Array.fromAsync(streamChat(request(model, members)));

const tools: LlmRequest['tools'] = [
  {
    type: 'function',
    function: { name: 'read', parameters: { type: 'object', properties: { path: { type: 'string' } } } },
  },
];

describe.each(Object.entries(vendors))('a vendor that speaks %s', (name, vendor) => {
  test('streams reasoning, text and tool calls', async () => {
    vendor.answer([
      { reasoning: 'Hm.' },
      { text: 'One ' },
      { text: 'moment.' },
      { toolCall: { name: 'read', arguments: { path: 'a' } } },
    ]);
    const chunks = await ask(name, { tools, reasoningEffort: 'high', maxTokens: 5000 });
    expect(chunks).toEqual([
      { type: 'reasoning', text: 'Hm.' },
      { type: 'content', text: 'One ' },
      { type: 'content', text: 'moment.' },
      { type: 'tool_call_pending', name: 'read' },
      {
        type: 'tool_calls',
        toolCalls: [{ id: expect.stringMatching(/./), name: 'read', arguments: '{"path":"a"}' }],
      },
      {
        type: 'done',
        finishReason: 'tool_calls',
        usage: expect.objectContaining({ prompt_tokens: 10, completion_tokens: 4, total_tokens: 14 }),
      },
    ]);
    const { headers } = vendor.requests.at(-1)!;
    expect(Object.values(headers).join()).toContain(KEY);
    expect(headers).toMatchObject({ 'x-team': 'a' });
  });

  test.each<[string, ModelAnswer, object]>([
    [
      'a wrong key, without repeating it',
      { status: 401, body: { error: { message: `No such key: ${KEY}` } } },
      { status: 401, message: '401 No such key: ***' },
    ],
    ['a web page', { status: 200, body: '<!doctype html>Hello' }, { status: 404 }],
    [
      'an error inside the stream',
      [
        { text: 'A' },
        {
          chunk: {
            type: 'error',
            error: { type: 'overloaded_error', code: 529, status: 'UNAVAILABLE', message: `Busy: ${KEY}` },
          },
        },
      ],
      { status: 529, message: '529 Busy: ***' },
    ],
    [
      'a line without an end',
      [{ chunk: { error: 'x'.repeat(17 * 1024 * 1024) } }],
      { message: expect.stringContaining('more than 16 MB') },
    ],
    [
      'a text of 1 MB',
      { status: 400, body: { error: { message: 'No. '.repeat(250_000) } } },
      { status: 400, message: expect.stringMatching(/^400 (No\. ){498}No.…$/) },
    ],
    ['a cut stream', [{ text: 'A' }, { wait: 30 }, { cut: true }], { name: 'APIConnectionError' }],
  ])('is told to have answered with %s', async (_case, answer, error) => {
    vendor.answer(answer);
    await expect(ask(name)).rejects.toMatchObject(error);
  });

  test.each<[ModelAnswer, RetryReason]>([
    [{ status: 429, body: { error: { message: 'Slow down' } } }, 'rateLimit'],
    [{ status: 503, body: { error: { message: 'Busy' } } }, 'serverError'],
    [{ status: 502, body: '<html>Bad gateway</html>' }, 'webPage'],
    [[{ text: 'A' }, { wait: 30 }, { cut: true }], 'connection'],
  ])('fails in a way that tells why it is asked again: %j', async (answer, reason) => {
    vendor.answer(answer);
    const error = await ask(name).catch(failure => failure);
    expect([isRetryableStreamError(error), retryReasonOf(error)]).toEqual([true, reason]);
  });

  test('answers other clients in one piece or in pieces, as they ask', async () => {
    const post = (members: object) =>
      fetch(`${baseUrl}/chat/completions`, {
        method: 'POST',
        headers: { Authorization: 'Bearer master' },
        body: JSON.stringify({ model: name, messages: [{ role: 'user', content: 'Hi' }], ...members }),
      });
    const head = { id: expect.stringMatching(/./), created: expect.any(Number) };
    const answer: ModelAnswer = [
      { text: 'I ' },
      { text: 'read.' },
      { toolCall: { name: 'read', arguments: { path: 'a' } } },
    ];
    vendor.answer(answer, answer, { status: 403, body: { error: { message: 'Go away' } } });
    expect(await (await post({ tools })).json()).toMatchObject({
      ...head,
      object: 'chat.completion',
      choices: [
        {
          index: 0,
          message: {
            role: 'assistant',
            content: 'I read.',
            tool_calls: [{ type: 'function', function: { name: 'read', arguments: '{"path":"a"}' } }],
          },
          finish_reason: 'tool_calls',
        },
      ],
      usage: { total_tokens: expect.any(Number) },
    });

    const pieces = (await (await post({ tools, stream: true })).text())
      .split('\n\n')
      .filter(event => event.includes('{'))
      .map(event => JSON.parse(event.slice('data: '.length)));
    expect(pieces[0]).toMatchObject({ ...head, choices: [{ delta: { role: 'assistant' } }] });
    // Many clients read the first choice of every piece.
    for (const piece of pieces) expect(piece).toMatchObject({ ...head, choices: [{}] });
    expect(await post({})).toMatchObject({ status: 403 });
  });

  test('loses its connection as soon as the caller cancels', async () => {
    vendor.answer([{ text: 'A' }, { wait: 5000 }]);
    for await (const _chunk of streamChat(request(name))) break;
    await vendor.requests.at(-1)!.closed;
  });
});

describe('a conversation', () => {
  /** A turn in the middle of its tool calls, with a notice and a picture; ids as another vendor may give them. */
  const talk = (callId: string): LlmRequest['messages'] => [
    { role: 'system', content: 'Be brief.' },
    {
      role: 'user',
      content: [
        { type: 'text', text: 'Look' },
        { type: 'image_url', image_url: { url: 'data:image/png;base64,aGk=' } },
      ],
    },
    {
      role: 'assistant',
      content: 'I read.',
      tool_calls: [{ id: callId, type: 'function', function: { name: 'read', arguments: '{"path":"a"}' } }],
    },
    { role: 'tool', tool_call_id: callId, content: 'text of a' },
    { role: 'system', content: 'New mail.' },
  ];
  /** The same after the gateway itself has passed on the call. */
  const talkAfterCall = async (name: string) => {
    vendors[name]!.answer([{ reasoning: 'Hm.' }, { toolCall: { name: 'read', arguments: { path: 'a' } } }]);
    const calls = (await ask(name, { tools })).find(chunk => chunk.type === 'tool_calls')!;
    return talk(calls.toolCalls[0]!.id);
  };
  const sent = async (name: string, messages: LlmRequest['messages']) => {
    await ask(name, { tools, reasoningEffort: 'low', messages });
    return vendors[name]!.requests.at(-1)!.body;
  };

  test('reaches anthropic in its own form, with the signed reasoning behind a call', async () => {
    const { system, messages, thinking } = await sent('anthropic', await talkAfterCall('anthropic'));
    expect(system).toMatchObject([{ text: 'Be brief.' }]);
    expect(thinking).toMatchObject({ type: 'enabled' });
    expect(messages).toMatchObject([
      { role: 'user', content: [{ text: 'Look' }, { source: { media_type: 'image/png', data: 'aGk=' } }] },
      {
        role: 'assistant',
        content: [
          { type: 'thinking', thinking: 'Hm.', signature: 'signed:Hm.' },
          { text: 'I read.' },
          { type: 'tool_use', id: 'toolu_1', name: 'read', input: { path: 'a' } },
        ],
      },
      {
        role: 'user',
        content: [
          { type: 'tool_result', tool_use_id: 'toolu_1', content: 'text of a' },
          { text: 'New mail.' },
        ],
      },
    ]);
  });

  test('reaches gemini in its own form, with the signature of a call', async () => {
    const { systemInstruction, contents } = await sent('gemini', await talkAfterCall('gemini'));
    expect(systemInstruction.parts).toEqual([{ text: 'Be brief.' }]);
    expect(contents).toMatchObject([
      { role: 'user', parts: [{ text: 'Look' }, { inlineData: { mimeType: 'image/png', data: 'aGk=' } }] },
      {
        role: 'model',
        parts: [
          { text: 'Hm.', thought: true },
          { text: 'I read.' },
          { functionCall: { name: 'read', args: { path: 'a' } }, thoughtSignature: 'signed:read' },
        ],
      },
      { role: 'user', parts: [{ functionResponse: { name: 'read', response: { content: 'text of a' } } }] },
      { role: 'user', parts: [{ text: 'New mail.' }] },
    ]);
  });

  test('goes on without reasoning where the earlier one is lost, and with ids that fit', async () => {
    const { thinking, messages } = await sent('anthropic', talk('functions.read:0'));
    expect(thinking).toEqual({ type: 'disabled' });
    const interrupted = [...talk('functions.read:0'), { role: 'user' as const, content: 'Stop.' }];
    expect((await sent('anthropic', interrupted)).thinking).toEqual({ type: 'disabled' });
    expect(messages[1].content[1].id).toBe('functions_read_0');
    expect(messages[2].content[0].tool_use_id).toBe('functions_read_0');
  });

  test('begins and ends with the user, whatever was summarised before it or noticed after it', async () => {
    const { messages } = await sent('anthropic', [
      { role: 'system', content: 'New mail.' },
      { role: 'assistant', content: 'I have looked.' },
      { role: 'user', content: 'And?' },
      { role: 'assistant', content: 'All is well.' },
    ]);
    const roles = messages.map(({ role }: { role: string }) => role);
    expect(roles).toEqual(['user', 'assistant', 'user', 'assistant', 'user']);
  });
});

describe('the gateway', () => {
  test('repeats a request without the parameters that a vendor refuses, and learns them', async () => {
    const vendor = vendors['openai']!;
    const refuse = (message: string): ModelAnswer => ({ status: 400, body: { error: { message } } });
    const before = vendor.requests.length;
    vendor.answer(
      refuse("Unsupported parameter: 'max_tokens'. Use 'max_completion_tokens' instead."),
      refuse("'temperature' does not support 0.2 with this model."),
    );
    await ask('openai', { temperature: 0.2, maxTokens: 9 });
    await ask('openai', { temperature: 0.2, maxTokens: 9 });
    expect(vendor.requests).toHaveLength(before + 4);
    for (const { body } of vendor.requests.slice(-2)) {
      expect(body).toMatchObject({ model: 'm-1', max_completion_tokens: 9 });
      expect(body).not.toHaveProperty('max_tokens');
      expect(body).not.toHaveProperty('temperature');
    }
  });

  test.each([
    ['temperature', 'invalid temperature: only 1 is allowed for this model'],
    [
      'reasoning_effort',
      'Argument not supported on this model: grok does not support parameter reasoningEffort.',
    ],
    ['max_completion_tokens', '`max_tokens` must be less than or equal to `16384`'],
    [
      'max_completion_tokens',
      "This model's maximum context length is 8192 tokens. However, you requested 64017 tokens (17 in the messages, 64000 in the completion).",
    ],
  ])('learns from words of many kinds that a vendor refuses %s', async (name, message) => {
    const vendor = vendors['openai']!;
    // A gateway of its own, as the others have learnt already.
    const fresh = createGateway({ masterKey: 'master', models }).listen(0, '127.0.0.1');
    await once(fresh, 'listening');
    const own = `http://127.0.0.1:${(fresh.address() as AddressInfo).port}/v1`;
    const refusal: ModelAnswer = { status: 400, body: { error: { message } } };
    const body = { temperature: 0.2, reasoningEffort: 'high', maxTokens: 64_000, baseUrl: own };
    vendor.answer(...(name.startsWith('max') ? [refusal, refusal] : [refusal]), 'Yes');
    expect((await ask('effort', body)).at(-1)).toBeDefined();
    expect(vendor.requests.at(-1)!.body).not.toHaveProperty(name);
    fresh.close();
  });

  const picture = { type: 'image_url' as const, image_url: { url: 'data:image/png;base64,aGk=' } };
  const call = {
    id: 'functions.read:0',
    type: 'function' as const,
    function: { name: 'read', arguments: '{}' },
  };
  /** What a summary has left of a talk that was stopped, interrupted and noticed. */
  const scraps: LlmRequest['messages'] = [
    { role: 'system', content: 'Be brief.' },
    { role: 'system', content: 'A summary.' },
    { role: 'assistant', content: 'I have looked.' },
    { role: 'user', content: 'And?' },
    { role: 'assistant', content: ' \n', reasoning_content: 'Hm.' },
    { role: 'user', content: [{ type: 'text', text: 'Look' }, picture] },
    { role: 'user', content: 'Now' },
    { role: 'assistant', content: 'I look.' },
    { role: 'assistant', content: null, tool_calls: [call] },
    { role: 'tool', tool_call_id: call.id, content: 'text of a' },
    { role: 'system', content: 'New mail.' },
  ];
  const refusals: [string, ModelAnswer][] = [
    [
      'a status',
      { status: 500, body: { error: { message: 'Conversation roles must alternate user/assistant' } } },
    ],
    ['an event', [{ chunk: { error: { message: 'conversation roles must alternate' } } }]],
  ];

  test.each(refusals)(
    'learns from %s that a model wants to speak in turns, for this model alone',
    async (_, no) => {
      const vendor = vendors['openai']!;
      const fresh = createGateway({ masterKey: 'master', models }).listen(0, '127.0.0.1');
      await once(fresh, 'listening');
      const members = {
        messages: scraps,
        baseUrl: `http://127.0.0.1:${(fresh.address() as AddressInfo).port}/v1`,
      };
      const sent = () => vendor.requests.at(-1)!.body.messages;

      await ask('openai', members);
      expect(sent()).toEqual([
        { role: 'system', content: 'Be brief.\n\nA summary.' },
        ...scraps.slice(2, 4),
        ...scraps.slice(5, -1),
        { role: 'user', content: 'New mail.' },
      ]);

      // Two that are under way at the same time are both refused.
      const isInTurns = ({ body }: ModelRequest) => body.messages[1].content === 'Go on.';
      vendor.answerAlways(request => (isInTurns(request) ? 'Yes' : no));
      const answers = await Promise.all([ask('openai', members), ask('openai', members)]);
      expect(answers.map(([first]) => first)).toEqual([
        { type: 'content', text: 'Yes' },
        { type: 'content', text: 'Yes' },
      ]);
      const count = vendor.requests.length;
      await ask('openai', members);
      expect(vendor.requests).toHaveLength(count + 1);
      const id = expect.stringMatching(/^\w{9}$/);
      expect(sent()).toEqual([
        { role: 'system', content: 'Be brief.\n\nA summary.' },
        { role: 'user', content: 'Go on.' },
        { role: 'assistant', content: 'I have looked.' },
        {
          role: 'user',
          content: [{ type: 'text', text: 'And?\n\nLook' }, picture, { type: 'text', text: 'Now' }],
        },
        { role: 'assistant', content: 'I look.', tool_calls: [{ ...call, id }] },
        { role: 'tool', tool_call_id: id, content: 'text of a' },
        { role: 'assistant', content: 'Noted.' },
        { role: 'user', content: 'New mail.' },
      ]);
      vendor.answerAlways('Hello.');
      await ask('effort', members);
      expect(sent()).toHaveLength(9);
      fresh.close();
    },
  );

  test('learns nothing from an error that only quotes such words', async () => {
    const vendor = vendors['openai']!;
    const text = 'No room for "conversation roles must alternate"';
    const no: ModelAnswer = { status: 400, body: { error: { message: text } } };
    vendor.answer(no, no);
    await expect(ask('effort', { messages: scraps })).rejects.toMatchObject({ status: 400 });
    await ask('effort', { messages: scraps });
    expect(vendor.requests.at(-1)!.body.messages).toHaveLength(9);
  });

  test('does the same for vendors with a protocol of their own, whose answers keep their limit', async () => {
    const vendor = vendors['anthropic']!;
    const refuse = (message: string): ModelAnswer => ({ status: 400, body: { error: { message } } });
    vendor.answer(refuse('adaptive thinking is not supported on this model'));
    const members = { reasoningEffort: 'high', maxTokens: 5000 };
    await ask('old', members);
    expect(vendor.requests.at(-1)!.body).toMatchObject({ max_tokens: 5000 });
    expect(vendor.requests.at(-1)!.body).not.toHaveProperty('thinking');
    vendor.answer(refuse('max_tokens: 5000 > 4096, which is the maximum allowed'));
    await expect(ask('old', members)).rejects.toThrow('5000 > 4096');
  });

  test.each<[string, Partial<LlmRequest>, object]>([
    ['closed', {}, { status: 502, message: expect.stringMatching(/Connection error.*ECONNREFUSED/) }],
    ['homeless', {}, { status: 404, message: expect.stringContaining('base URL') }],
    ['unknown', {}, { status: 404 }],
    ['openai', { apiKey: 'wrong' }, { status: 401 }],
    ...['openai', 'anthropic', 'gemini'].map((name): [string, object, object] => [
      `far ${name}`,
      {},
      { status: 407, message: expect.stringMatching(/^407 .*Proxy Authentication Required/) },
    ]),
    ['mistyped', {}, { status: 401, message: expect.stringContaining('API key') }],
  ])('explains why a request for %s fails: %j', async (name, members, error) => {
    await expect(ask(name, members)).rejects.toMatchObject(error);
  });

  test('logs neither keys nor what was said', () => {
    expect(logged.length).toBeGreaterThan(0);
    expect(logged.join()).not.toMatch(/secret|master|Hi|Look/);
  });
});
