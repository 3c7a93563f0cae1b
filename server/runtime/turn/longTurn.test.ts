import { readFileSync } from 'node:fs';
import { beforeAll, describe, expect, test, vi } from 'vitest';
import { type Answer, playTurn } from '../../../testing/scriptedTurn.ts';
import type { WireMessage } from '../llm/types.ts';
import { readSpillPointer } from '../toolWire/index.ts';
import { requestTokens, totalMessageTokens } from '../window/tokens.ts';
import { planCompaction, startCompaction } from './intraCompaction.ts';
import type { ConversationProtocol } from './types.ts';

beforeAll(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

const isSummary = ({ messages }: { messages: WireMessage[] }) =>
  String(messages[0]!.content).startsWith('你是上下文压缩器');
const holds = (messages: WireMessage[], text: string) =>
  messages.some(({ content }) => typeof content === 'string' && content.includes(text));

/** A model that works for some steps, asks for every further window, and reports at the end. */
function worker(steps: number, summary: Answer): Answer {
  let done = 0;
  return request => {
    if (isSummary(request)) return typeof summary === 'function' ? summary(request) : summary;
    const offered = request.tools?.[0]?.function.name;
    if (!offered) return 'Report.';
    if (offered === 'request_tool_budget') return { call: offered };
    return done++ < steps ? { call: 'work', args: { n: done }, id: `call_${done}` } : 'Done.';
  };
}
const work = () => 'word '.repeat(400);

test('a turn of several budget windows keeps its request and a summary in a small window', async () => {
  const { result, model, heard, log } = await playTurn([worker(70, 'So far so good.')], {
    tools: { work },
    contextLimit: 16_000,
    maxIterations: 20,
    renewableBudget: true,
  });
  expect(result).toMatchObject({ reason: 'stop', steps: 71, content: 'Done.' });
  expect(heard('agent/notification')).toHaveLength(3);
  const requests = model.requests.filter(request => !isSummary(request));
  expect(requests.every(({ messages }) => holds(messages, 'Do it.'))).toBe(true);
  expect(Math.max(...requests.map(({ messages }) => JSON.stringify(messages).length))).toBeLessThan(16_000);
  expect(holds(requests.at(-1)!.messages, 'So far so good.')).toBe(true);
  // The log itself is never rewritten.
  expect(log.filter(event => event.type === 'tool/result' && event.content === work())).toHaveLength(70);
});

test.each([
  ['a short history', 0],
  ['a history that fills the window by itself', 30],
])(
  'without a summary by the model, a turn after %s still fits and reports on the whole task',
  async (_, old) => {
    const { result, model } = await playTurn([worker(100, { fail: 'no answer' })], {
      tools: { work },
      contextLimit: 16_000,
      maxIterations: 30,
      prepare: ({ sessions }) => {
        for (let i = 0; i < old; i++) {
          sessions.append('s', { type: 'assistant/message', content: 'old '.repeat(300) });
          sessions.append('s', { type: 'user/message', content: 'Do it.' });
        }
      },
    });
    expect(result).toMatchObject({ reason: 'max-iterations', steps: 30, content: 'Report.' });
    expect(model.requests.filter(isSummary)).toHaveLength(3);
    const report = model.requests.at(-1)!.messages;
    expect(holds(report, 'Do it.')).toBe(true);
    expect(holds(report, '[轮内压缩')).toBe(true);
  },
);

test('a turn whose newest results fill the window is not summarised at every step', async () => {
  const summary = `Opened ${'the files one by one, '.repeat(400)}and closed them.`;
  const { model } = await playTurn([worker(40, summary)], {
    tools: { work: () => 'word '.repeat(1600) },
    contextLimit: 32_000,
  });
  expect(model.requests.filter(isSummary)).toHaveLength(8);
  const last = model.requests.at(-1)!.messages;
  expect(holds(last, summary)).toBe(true);
  expect(holds(last, 'work({"n":38})')).toBe(true);
});

test('several large results at once fit into a small window together, and none loses its end', async () => {
  const page = (n: number) => ({ call: 'read', args: { n }, id: `page_${n}` });
  const { result, model } = await playTurn([[page(1), page(2), page(3)], 'Read all three.'], {
    tools: { read: ({ n }: { n: number }) => `Page ${n}. ${'A line of the report.\n'.repeat(1000)}` },
    contextLimit: 32_000,
  });
  expect(result).toMatchObject({ reason: 'stop', content: 'Read all three.' });
  const results = model.requests[1]!.messages.filter(({ role }) => role === 'tool');
  for (const [i, { content }] of results.entries()) {
    const { path } = readSpillPointer(String(content))!;
    expect(content).toContain(`\nPage ${i + 1}. A line of the report.\n`);
    expect(readFileSync(path, 'utf8')).toHaveLength('Page 1. '.length + 22_000);
  }
  expect(totalMessageTokens(results)).toBeLessThan(32_000);
});

test('the results of many sub-agents fit into a small window together', async () => {
  const results = [1, 2, 3, 4].map(n => ({
    deliveryId: `s${n}`,
    content: `Report ${n}: ${'字'.repeat(10_000)}`,
  }));
  const join = async () => ({ joined: results.length > 0, results: results.splice(0) });
  const { result, model } = await playTurn(['Waiting.', 'All read.'], {
    contextLimit: 16_000,
    toolMeta: { agentId: 'a', taskId: 't' },
    subagents: { join, cancelParent: () => {} },
  });
  expect(result).toMatchObject({ reason: 'stop', content: 'Waiting.\n\nAll read.' });
  const notices = model.requests[1]!.messages.map(({ content }) => String(content)).filter(readSpillPointer);
  expect(notices.map(text => /Report \d/.exec(text)?.[0])).toEqual([
    'Report 1',
    'Report 2',
    'Report 3',
    'Report 4',
  ]);
});

describe('whether to summarise a turn', () => {
  const size = { requestTokens: 120, headTokens: 10, exchanges: 7, trigger: 100 };
  const failedAt = (retryStep: number, failures: number) => ({ ...startCompaction(), retryStep, failures });
  const overlay = { covered: 5, summary: 'record' };
  test.each([
    ['a request below the trigger', startCompaction(), { ...size, requestTokens: 99 }, 9, null],
    ['one above it', startCompaction(), size, 9, { keepFrom: 5, askModel: true, fallBack: true }],
    [
      'only recent exchanges',
      startCompaction(),
      { ...size, exchanges: 2 },
      9,
      { askModel: false, fallBack: false },
    ],
    ['a history too large by itself', startCompaction(), { ...size, headTokens: 100 }, 9, null],
    [
      'a turn too large beside it',
      startCompaction(),
      { ...size, headTokens: 100, requestTokens: 200 },
      9,
      { askModel: true },
    ],
    ['a failure whose retry is not due', failedAt(12, 1), size, 11, { askModel: false, fallBack: true }],
    [
      'a due retry in a small request',
      { ...failedAt(12, 1), overlay },
      { ...size, requestTokens: 50 },
      12,
      { askModel: true, fallBack: false },
    ],
    ['three failures', failedAt(24, 3), size, 30, { askModel: false, fallBack: true }],
  ])('%s', (_, state, request, step, plan) => {
    const answer = planCompaction(state, request, step);
    if (plan) expect(answer).toMatchObject(plan);
    else expect(answer).toBeNull();
  });
});

test('a result too large for the session goes to a file that the model can read', async () => {
  const large = `${'行'.repeat(40_000)}end`;
  const { log, heard, result } = await playTurn([{ call: 'mcp/dump' }, 'Read.'], {
    tools: { 'mcp/dump': () => large },
  });
  const event = log[1]!;
  if (event.type !== 'tool/result') throw new Error('no result');
  const pointer = readSpillPointer(event.content)!;
  expect(pointer.characters).toBe(large.length);
  expect(readFileSync(pointer.path, 'utf8')).toBe(large);
  expect(event.content).toHaveLength(
    event.content.indexOf('行') + 20_000 + '\n[...以上为头部 20000 字，完整内容见上述文件...]'.length,
  );
  expect(event.rawContent).toBe(large);
  expect(heard('agent/tool-finished')[0]!.result).toBe(event.content);
  expect(result.trail[0]!.result).toHaveLength(2000);
});

test('a request that cannot hold what it must is never sent', async () => {
  const tooLong = await playTurn(['Hi.'], {
    contextLimit: 8000,
    prepare: ({ sessions }) => sessions.append('s', { type: 'system/message', content: 'x'.repeat(20_000) }),
  });
  expect(tooLong.result).toMatchObject({ reason: 'error', steps: 0 });
  const lost = await playTurn(['Hi.'], { protectedKnowledge: 'The node says no.' });
  expect(lost.result).toMatchObject({
    reason: 'error',
    steps: 0,
    error: expect.stringContaining('knowledge that this node requires'),
  });
  expect([...tooLong.model.requests, ...lost.model.requests]).toEqual([]);
  expect(lost.heard('agent/error')).toHaveLength(1);
});

test('a prompt that the system has written is whole in every request, as long as the window can hold it', async () => {
  const prompt = `${'章'.repeat(40_000)}End with the marker.`;
  const play = (contextLimit: number) =>
    playTurn([...Array.from({ length: 12 }, (_, n) => ({ call: 'look', args: { n } })), 'Done.'], {
      contextLimit,
      keepsPrompt: true,
      tools: { look: () => '行'.repeat(3000) },
      prepare: ({ sessions }) => sessions.append('s', { type: 'user/message', content: prompt }),
    });
  const { result, model } = await play(60_000);
  expect(result.reason).toBe('stop');
  for (const { messages, tools } of model.requests.filter(request => !isSummary(request))) {
    expect(messages.map(({ content }) => content)).toContain(prompt);
    expect(requestTokens(messages, tools)).toBeLessThan(60_000);
  }

  const tooLarge = await play(40_000);
  expect(tooLarge.result).toMatchObject({ reason: 'error', error: expect.stringContaining('40000 tokens') });
  expect(tooLarge.model.requests).toEqual([]);
});

test('a plain chat runs no calls that rest on a context compacted meanwhile', async () => {
  let running = true;
  const protocol: ConversationProtocol = {
    ensureContextReady: async () => {
      running = true;
      return { ok: true };
    },
    isRunning: () => running,
    projectEvents: (_, events) => events,
    validateProjectedMessages: () => {},
  };
  const tool = vi.fn(() => 'ran');
  const compacted = {
    run: () => {
      running = false;
    },
  };
  const { result, log } = await playTurn(
    [[{ call: 'work' }, { call: 'work' }, compacted], { call: 'work' }, 'Done.'],
    {
      tools: { work: tool },
      contextScope: { agentId: 'a' },
      contextProtocol: protocol,
    },
  );
  expect(tool).toHaveBeenCalledOnce();
  expect(result).toMatchObject({ reason: 'stop', steps: 3 });
  expect(log.filter(event => event.type === 'tool/result').map(event => event.ok)).toEqual([
    false,
    false,
    true,
  ]);
});
