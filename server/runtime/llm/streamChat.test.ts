/*
 * Runs streamChat against a local model server and checks what goes over the wire, which chunks
 * come back and how failures surface. One server serves the whole run: a test usually sets the
 * coming answer with model.answer, sends a request and then looks at the last entry of
 * model.requests, so the tests rely on running one after another. Most calls go through ask, which
 * reads an answer to its end; tests that stop midway advance the generator themselves. Calls of
 * the official channel get a metering kept in memory, whose records are then compared.
 */
import { once } from 'node:events';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { type ModelAnswer, startModelServer } from '../../../testing/modelServer.ts';
import type { AttemptOutcome, CallMetering } from './metering.ts';
import { translateLlmError } from './modelErrors.ts';
import { streamChat } from './streamChat.ts';
import type { ContentPart, LlmRequest, LlmStreamChunk, OfficialContext } from './types.ts';

const model = await startModelServer();
afterAll(() => model.close());
// Vitest calls a function that beforeEach returns as clean-up, and a spy is a function: void keeps
// it from being returned.
beforeEach(() => void vi.spyOn(console, 'log').mockReturnValue());

/**
 * The members come last, so a test overrides just what it is about. With official null a call is
 * unmetered, and null for both reasoning members keeps them out of the body.
 */
const request = (members: Partial<LlmRequest> = {}): LlmRequest => ({
  baseUrl: model.baseUrl,
  apiKey: 'sk-test-key',
  model: 'm-1',
  official: null,
  reasoningEffort: null,
  thinking: null,
  messages: [{ role: 'user', content: 'Hi' }],
  ...members,
});

/**
 * Rejects as soon as the stream fails, and the chunks that came before the failure are lost with
 * it. Tests that need both must advance the generator themselves.
 */
async function ask(members?: Partial<LlmRequest>, options?: Parameters<typeof streamChat>[1]) {
  return Array.fromAsync(streamChat(request(members), options));
}

/**
 * A raw piece of the protocol, for members that the server's shorthands for text and reasoning
 * can't express.
 */
const delta = (members: object) => ({ chunk: { choices: [{ index: 0, delta: members }] } });

describe('an answer', () => {
  // In the first case "A " goes out and "<thi" is held; with the next piece it becomes
  // "<think>b</th", which gives "b" as reasoning and holds "</th" until the last piece completes
  // the tag. In the second, a closing tag is plain text because none was opened, and the held
  // "<thi" comes out as a chunk of its own only when the answer ends.
  test.each<[string, ModelAnswer, LlmStreamChunk[]]>([
    [
      'separates reasoning between tags that arrive in pieces',
      [{ text: 'A <thi' }, { text: 'nk>b</th' }, { text: 'ink> c' }],
      [
        { type: 'content', text: 'A ' },
        { type: 'reasoning', text: 'b' },
        { type: 'content', text: ' c' },
      ],
    ],
    [
      'gives out what only looked like a tag',
      [{ text: 'a </think> b <thi' }],
      [
        { type: 'content', text: 'a </think> b ' },
        { type: 'content', text: '<thi' },
      ],
    ],
    [
      'takes reasoning from either member',
      [{ reasoning: 'one' }, delta({ reasoning: 'two' }), { text: '!' }],
      [
        { type: 'reasoning', text: 'one' },
        { type: 'reasoning', text: 'two' },
        { type: 'content', text: '!' },
      ],
    ],
    [
      'gathers tool calls by index and announces each when its name is known',
      [
        delta({ tool_calls: [{ index: 1, id: 'b', function: { name: 'second', arguments: '{"x"' } }] }),
        delta({ tool_calls: [{ function: { name: 'first', arguments: '{}' } }] }),
        delta({ tool_calls: [{ index: 1, id: null, function: { name: null, arguments: ':1}' } }] }),
        delta({ tool_calls: [{ index: null, function: null }] }),
      ],
      [
        { type: 'tool_call_pending', name: 'second' },
        { type: 'tool_call_pending', name: 'first' },
        {
          type: 'tool_calls',
          toolCalls: [
            { id: '', name: 'first', arguments: '{}' },
            { id: 'b', name: 'second', arguments: '{"x":1}' },
          ],
        },
      ],
    ],
    [
      'tells calls apart by their ids where all have the same index',
      [
        delta({ tool_calls: [{ index: 0, id: 'a', function: { name: 'read', arguments: '{"x":1}' } }] }),
        delta({ tool_calls: [{ index: 0, id: 'b', function: { name: 'read', arguments: '{"x"' } }] }),
        delta({ tool_calls: [{ index: 0, id: 'b', function: { name: 'read', arguments: ':2}' } }] }),
      ],
      [
        { type: 'tool_call_pending', name: 'read' },
        { type: 'tool_call_pending', name: 'read' },
        {
          type: 'tool_calls',
          toolCalls: [
            { id: 'a', name: 'read', arguments: '{"x":1}' },
            { id: 'b', name: 'read', arguments: '{"x":2}' },
          ],
        },
      ],
    ],
    [
      'is read also from an endpoint that does not stream',
      { status: 200, body: { choices: [{ message: { content: 'whole' }, finish_reason: 'stop' }] } },
      [{ type: 'content', text: 'whole' }],
    ],
  ])('%s', async (_case, answer, chunks) => {
    // Finished tool calls are ordered by index, not by arrival: "second" with index 1 is announced
    // first but listed after "first", whose missing index counts as 0. Where an index repeats, a
    // new id starts a new call, and the same id continues it: '{"x"' and ':2}' become '{"x":2}'.
    model.answer(answer);
    // The last chunk is always the one of type done, which the next test checks.
    expect((await ask()).slice(0, -1)).toEqual(chunks);
  });

  test('ends with the finish reason and the usage of the last piece', async () => {
    model.answer('Hello.');
    expect((await ask()).at(-1)).toEqual({
      type: 'done',
      finishReason: 'stop',
      usage: { prompt_tokens: 10, completion_tokens: 1, total_tokens: 11 },
    });
  });
});

describe('a request', () => {
  const sent = async (members: Partial<LlmRequest>) => {
    await ask(members);
    return model.requests.at(-1)!;
  };

  test('carries only what was given', async () => {
    const { headers, body, path } = await sent({ tools: [], defaultHeaders: { 'X-Team': 'a' } });
    expect(path).toBe('/v1/chat/completions');
    expect(headers).toMatchObject({ authorization: 'Bearer sk-test-key', 'x-team': 'a' });
    // The whole body is compared, so an empty tools list, a temperature or a token limit that
    // slipped in would fail here.
    expect(body).toEqual({
      model: 'm-1',
      messages: [{ role: 'user', content: 'Hi' }],
      stream: true,
      stream_options: { include_usage: true },
    });
  });

  // The text "none" is a value and is sent, unlike null. When a thinking switch is given too, it
  // wins, and the effort "high" is dropped.
  test.each([
    [{ reasoningEffort: 'none' }, { reasoning_effort: 'none' }],
    [{ reasoningEffort: 'high', thinking: { type: 'enabled' as const } }, { thinking: { type: 'enabled' } }],
  ])('asks for reasoning in one way: %j', async (members, expected) => {
    const { reasoning_effort, thinking } = (await sent(members)).body;
    expect(JSON.parse(JSON.stringify({ reasoning_effort, thinking }))).toEqual(expected);
  });

  test('replaces halves of characters, which endpoints refuse, and keeps whole ones', async () => {
    const messages: LlmRequest['messages'] = [
      { role: 'user', content: [{ type: 'text', text: 'cut \ud83d' }] },
      { role: 'user', content: 'whole 😀' },
    ];
    const { body } = await sent({ messages });
    expect(body.messages[0].content[0].text).toBe('cut \ufffd');
    expect(body.messages[1].content).toBe('whole 😀');
  });
});

describe('a failure', () => {
  // Only the members listed in a case are compared. A status may differ from the one sent: a web
  // page or an empty body with 200 becomes 404, and the code rate_limit_exceeded in a 200 becomes
  // 429. The line of 17 MB is there to exceed the limit of 16 MB.
  test.each<[string, ModelAnswer, object]>([
    [
      'a wrong key, which it repeats',
      { status: 401, body: { error: { message: 'Wrong key: sk-test-key' } } },
      { status: 401, message: '401 Wrong key: ***' },
    ],
    [
      'a web page at a wrong address',
      { status: 200, body: '<!DOCTYPE html><title>Welcome</title>' },
      { status: 404, message: expect.stringMatching(/^404 .*web page.*base URL/) },
    ],
    [
      'nothing at all',
      { status: 200, body: '' },
      { status: 404, message: expect.stringContaining('check the base URL') },
    ],
    [
      'a web page of a failing proxy',
      { status: 502, body: '<html>Bad gateway</html>' },
      { status: 502, message: expect.stringMatching(/^502 Bad Gateway/) },
    ],
    [
      'an error with a status of success',
      { status: 200, body: { error: { message: 'No quota', code: 'rate_limit_exceeded' } } },
      { status: 429, message: '429 No quota' },
    ],
    [
      'an error in a list',
      { status: 400, body: [{ error: { message: 'No such model' } }] },
      { status: 400, message: '400 No such model' },
    ],
    [
      'an error inside the stream',
      [
        { text: 'A' },
        { chunk: { error: { message: 'Refused for sk-test-key', code: 'data_inspection_failed' } } },
      ],
      { message: 'Refused for ***', code: 'data_inspection_failed' },
    ],
    [
      'a line without an end',
      [{ chunk: { error: 'x'.repeat(17 * 1024 * 1024) } }],
      { message: expect.stringContaining('more than 16 MB') },
    ],
    [
      'a stream cut short',
      [{ text: 'A' }, { wait: 20 }, { cut: true }],
      { name: 'APIConnectionError', message: expect.stringContaining('Connection error') },
    ],
  ])('of %s is told by name, status and text', async (_case, answer, error) => {
    model.answer(answer);
    await expect(ask()).rejects.toMatchObject(error);
  });

  test('to connect is a connection error', async () => {
    await expect(ask({ baseUrl: 'http://127.0.0.1:1/v1' })).rejects.toMatchObject({
      name: 'APIConnectionError',
      message: 'Connection error: 127.0.0.1:1 refuses connections (ECONNREFUSED)',
    });
  });

  test('to answer at all ends after the time limit', async () => {
    // Accepts connections but never writes a byte, so only the time limit can end the call. Port 0
    // lets the system choose a free one, which is known once the server listens.
    const silent = createServer().listen(0, '127.0.0.1');
    await once(silent, 'listening');
    const { port } = silent.address() as { port: number };
    const asked = ask({ baseUrl: `http://127.0.0.1:${port}/v1` }, { responseTimeoutMs: 50 });
    await expect(asked).rejects.toMatchObject({
      name: 'APIConnectionTimeoutError',
      message: expect.stringContaining('timed out'),
    });
    silent.close();
  });
});

describe('a cancellation', () => {
  test('stops a streaming answer and closes the connection at once', async () => {
    model.answer([{ text: 'A' }, { wait: 5000 }]);
    const turn = new AbortController();
    const chunks = streamChat(request({ signal: turn.signal }));
    // The request leaves only with this first read; the abort then falls into the server's pause
    // of five seconds.
    expect((await chunks.next()).value).toEqual({ type: 'content', text: 'A' });
    turn.abort();
    await expect(chunks.next()).rejects.toMatchObject({
      name: 'AbortError',
      message: 'The operation was aborted',
    });
    await model.requests.at(-1)!.closed;
  });

  test('also happens when the caller stops reading', async () => {
    model.answer([{ text: 'A' }, { wait: 5000 }]);
    // Leaving the loop calls return() on the generator, which has to close the connection without
    // any signal.
    for await (const _chunk of streamChat(request())) break;
    await model.requests.at(-1)!.closed;
  });
});

test('pictures are read as a request leaves, and one that is gone is left out', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'pictures-'));
  // The space is encoded in the file's URL and must be decoded again, and the extension JPG must
  // become the type jpeg.
  writeFileSync(join(folder, 'a b.JPG'), 'photo');
  const partOf = (name: string): ContentPart => ({
    type: 'image_url',
    image_url: { url: pathToFileURL(join(folder, name)).href },
  });
  const text: ContentPart = { type: 'text', text: 'Look' };
  // The first message loses its only picture and is sent as plain text; the second keeps one and
  // stays a list of parts.
  const messages: LlmRequest['messages'] = [
    { role: 'user', content: [text, partOf('gone.png')] },
    { role: 'user', content: [text, partOf('gone.png'), partOf('a b.JPG')] },
  ];
  const tooLarge = { message: 'Payload Too Large', code: 413 };
  // The same refusal comes once as an HTTP status and once inside a stream that began with
  // success. Both must be told as too large pictures, which takes the status 413 and the mark
  // hadPictures that streamChat sets on the error.
  for (const refusal of [{ status: 413, body: tooLarge }, [{ chunk: { error: tooLarge } }]]) {
    model.answer(refusal);
    const error = await ask({ messages }).catch(refused => refused);
    expect(translateLlmError(error)).toMatch(/pictures|图片/);
  }
  const url = `data:image/jpeg;base64,${Buffer.from('photo').toString('base64')}`;
  expect(model.requests.at(-1)!.body.messages).toEqual([
    { role: 'user', content: 'Look' },
    { role: 'user', content: [text, { type: 'image_url', image_url: { url } }] },
  ]);
});

describe('a call of the official channel', () => {
  const official = { keyHint: 'abc123' } as OfficialContext;

  // Each outcome is appended, so an attempt that was closed twice would show as two entries.
  function books(): CallMetering & { outcomes: AttemptOutcome[]; saved: number[] } {
    const outcomes: AttemptOutcome[] = [];
    const saved: number[] = [];
    return {
      outcomes,
      saved,
      beginAttempt: () => 'attempt-1',
      saveObservedOutput: (_id, tokens) => void saved.push(tokens),
      finishAttempt: (_id, outcome) => void outcomes.push(outcome),
    };
  }

  test('that is refused never reaches the network', async () => {
    const before = model.requests.length;
    const refused = Object.assign(new Error('No balance'), { code: 'official_balance' });
    const beginAttempt = () => {
      throw refused;
    };
    // The very same error object must come through, not a copy or a wrapper, so that its code
    // survives.
    await expect(ask({ official }, { metering: { ...books(), beginAttempt } })).rejects.toBe(refused);
    // Without a metering the call is refused as well, instead of going out unmetered.
    await expect(ask({ official })).rejects.toThrow('not available');
    expect(model.requests).toHaveLength(before);
  });

  test('is closed once, with the usage and the estimate of its output', async () => {
    const metering = books();
    model.answer([{ text: '汉'.repeat(70) }, { text: 'abcd' }]);
    await ask({ official }, { metering });
    // The seventy characters 汉 are saved as 70 while the answer still runs; "abcd" brings the
    // final estimate to 73 without another save.
    expect(metering.saved).toEqual([70]);
    // streamChat calls finish after the last chunk and again in its finally block, yet a single
    // outcome may be recorded.
    expect(metering.outcomes).toEqual([
      expect.objectContaining({ status: 'done', accepted: true, observedOutput: 73, error: null }),
    ]);
    expect(metering.outcomes[0]!.usage).toMatchObject({ prompt_tokens: 10 });
  });

  test.each<[string, ModelAnswer, Partial<AttemptOutcome>]>([
    ['left by the caller', [{ text: 'A' }, { wait: 5000 }], { status: 'aborted', accepted: true }],
    ['refused by the endpoint', { status: 500, body: 'Busy' }, { status: 'error', accepted: false }],
  ])('is closed when %s', async (_case, answer, outcome) => {
    const metering = books();
    model.answer(answer);
    const chunks = streamChat(request({ official }), { metering });
    // Either reads "A" or swallows the refusal. return() then ends the first case in the finally
    // block, as aborted because the endpoint had accepted it; in the second the generator is
    // already over, and the outcome stays error.
    await chunks.next().catch(() => {});
    await chunks.return();
    expect(metering.outcomes).toEqual([expect.objectContaining(outcome)]);
  });
});
