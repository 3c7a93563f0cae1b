/*
 * Checks what sub-agents do to their parent's turn: foreground calls, background spawns,
 * cancellation, limits and the cutting of long results. Most tests play a whole parent turn from
 * scripted answers, while the sub-agents' requests go to one shared model server, whose recorded
 * requests and default answer are reset before each test. The test of states and refusals calls
 * the tools directly instead and supplies the call context itself.
 */
import { getEventListeners } from 'node:events';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { agentTools, callTool } from '../../../../testing/agentTools.ts';
import { waitUntil } from '../../../../testing/backend.ts';
import { type ModelServer, type ModelStep, startModelServer } from '../../../../testing/modelServer.ts';
import { type Answer, playTurn } from '../../../../testing/scriptedTurn.ts';
import type { LlmCall } from '../../../runtime/llm/types.ts';
import type { RuntimeContext } from '../../../runtime/session/types.ts';
import * as subagents from './index.ts';
import type { SubagentRecord } from './records.ts';
import { buildResultMessage } from './resultMessage.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});
vi.spyOn(console, 'warn').mockImplementation(() => {});

/** The sub-agents' model; the parent's is scripted in each test. */
let model: ModelServer;
/**
 * Filled in once the server has started, because its base URL is known only then.
 */
let llm: LlmCall;
beforeAll(async () => {
  model = await startModelServer();
  llm = {
    baseUrl: model.baseUrl,
    apiKey: 'k',
    model: 'm',
    official: null,
    reasoningEffort: null,
    thinking: null,
  };
});
afterAll(() => model.close());
beforeEach(() => {
  // Tests read the requests by position, so those left from an earlier test would shift them.
  model.requests.length = 0;
  model.answerAlways('Hello.');
});

/**
 * The arguments of a valid spawn_agent call; `more` adds fields to them, such as background, or
 * overrides them.
 */
const task = (name: string, more: object = {}) => ({
  name,
  role: 'reader',
  goal: `find ${name}`,
  task_description: `Look for ${name}.`,
  ...more,
});

/** A parent's turn; its agent has the built-in tools. */
const playParent = (
  answers: Answer[],
  prepare: (ctx: RuntimeContext) => void = () => {},
  more: object = {},
) =>
  playTurn(answers, {
    llm,
    subagents,
    toolMeta: { agentId: 'a1', taskId: `t${Math.random()}`, chatSessionId: 'p2p-a1' },
    // The built-in tools are registered first, and a test's own preparation then adds to the same
    // context.
    prepare(ctx) {
      agentTools(null, ctx);
      prepare(ctx);
    },
    ...more,
  });

test('a sub-agent works with the parent’s tools, and its answer is the result of the call', async () => {
  const look = vi.fn(() => 'here');
  // Undefined lets a call pass; an object with a reason blocks it, and the reason ends up in the
  // tool message that the model reads.
  const approve = vi.fn((name: string) => (name === 'forbidden' ? { reason: 'not allowed' } : undefined));
  const call = (name: string): ModelStep[] => [{ toolCall: { name, arguments: { at: 1 } } }];
  // One answer for each of the child's three requests: an allowed call, a blocked one, then the
  // final text.
  model.answer(call('look'), call('forbidden'), 'It is here.');

  const { log, heard, result } = await playParent(
    [[{ call: 'spawn_agent', args: task('Ada') }], 'Thanks.'],
    ctx => {
      const tool = { description: '', parameters: { type: 'object' }, execute: look };
      ctx.tools.register('look', tool);
      ctx.tools.register('forbidden', tool);
      ctx.on('tool/approve', approve);
    },
  );
  // The child's last text is the plain result of the parent's call. Its own steps don't count for
  // the parent, which needs just two.
  expect(log[1]).toMatchObject({ type: 'tool/result', content: 'It is here.', ok: true });
  expect(result).toMatchObject({ reason: 'stop', steps: 2, content: 'Thanks.' });

  // The first request shows what the child starts with, the last what it was told about the
  // blocked call; the one between adds nothing here.
  const [first, , last] = model.requests.map(({ body }) => body);
  expect(first.messages).toMatchObject([{ role: 'system' }, { role: 'user', content: 'Look for Ada.' }]);
  expect(first.messages[0].content).toMatch(
    /^你是 Ada，reader。\n目标：find Ada\n背景：一个专注于「find Ada」的临时助手\n你是被派生.*\n\[Capability/,
  );
  // What its agent knows, too.
  expect(first.messages[0].content).toMatch(
    /\n\[Language\]\n.*\/workspace\/a1\n.*\n\[Current Time\]\nUTC: \d{4}-/s,
  );
  const offered = first.tools.map((tool: any) => tool.function.name);
  expect(offered).toContain('look');
  // The child gets the tools of the parent's context, except those for spawning sub-agents and
  // waiting for them.
  expect(offered).not.toContain('spawn_agent');
  expect(offered).not.toContain('wait_for_subagents');
  expect(last.messages.at(-1)).toMatchObject({ role: 'tool', content: '工具被拦截: not allowed' });
  // Both tools share this mock, so a single call proves that the blocked one was never executed.
  expect(look).toHaveBeenCalledOnce();
  // The child's tool runs one spawn level deeper and under a task id of its own, but keeps the
  // parent's chat session and names the parent's task.
  expect(look).toHaveBeenCalledWith(
    { at: 1 },
    expect.objectContaining({
      spawnDepth: 1,
      toolMeta: expect.objectContaining({
        taskId: expect.stringMatching(/^spawn-/),
        parentTaskId: expect.stringMatching(/^t/),
        chatSessionId: 'p2p-a1',
      }),
    }),
  );
  // The hook on the parent's context sees the spawn and then the child's own calls, so a rule set
  // for the parent also holds for its sub-agents.
  expect(approve.mock.calls.map(([name]) => name)).toEqual(['spawn_agent', 'look', 'forbidden']);
  const progress = heard('agent/subagent-progress').map(({ subagent }) => subagent);
  // The step number rises with each of the three model requests, and a tool is reported under the
  // step that called it. The blocked tool is reported as well, under step 2.
  expect(progress.map(({ status, step, tool }) => [status, step, tool])).toEqual([
    ['running', 0, undefined],
    ['running', 1, undefined],
    ['running', 1, 'look'],
    ['running', 2, undefined],
    ['running', 2, 'forbidden'],
    ['running', 3, undefined],
    ['completed', 3, undefined],
  ]);
  expect(progress.every(({ id, name }) => id.startsWith('spawn-') && name === 'Ada')).toBe(true);
});

test('a turn waits for its background sub-agents and reads each result once', async () => {
  model.answerAlways(({ body }) => {
    // Message 0 is the system prompt and message 1 the task description, by which the three
    // children are told apart.
    const [, { content }] = body.messages;
    if (content.includes('bad')) return { status: 400, body: { error: { message: 'no such model' } } };
    return [{ wait: 50 }, { text: `Found: ${content}` }];
  });
  const background = (name: string) => ({
    call: 'spawn_agent',
    args: task(name, { background: true }),
  });
  const { log, heard, result } = await playParent([
    [background('one'), background('bad'), background('two')],
    'They are at it.',
    'All done.',
  ]);
  // The call itself returns just a receipt; what the child found arrives later as a system
  // message.
  expect(log[1]).toMatchObject({ content: expect.stringMatching(/^Background sub-agent started/) });
  const results = log.filter(event => event.type === 'system/message');
  // The results stand in the order of the spawns, although the bad child gets its answer without
  // the 50 ms that the others wait.
  expect(results.map(({ content }) => content)).toEqual([
    expect.stringMatching(
      /^\[后台子 Agent 已完成 — 「one」\(subagentId: .{36}\)\]\n\nFound: Look for one\.$/,
    ),
    expect.stringMatching(/^\[后台子 Agent 失败 — 「bad」\(subagentId: .{36}\)\]\n\n.*no such model/),
    expect.stringContaining('Found: Look for two.'),
  ]);
  // Ids with wait- belong to the turn's own waiting and not to a child: one event for all three
  // children, then one when they have joined.
  const own = heard('agent/subagent-progress').filter(({ subagent }) => subagent.id.startsWith('wait-'));
  expect(own).toMatchObject([
    { subagent: { status: 'waiting', count: 3 } },
    { subagent: { status: 'joined' } },
  ]);
  // All three results are read in a single further step, and the texts of both steps make up the
  // reply.
  expect(result).toMatchObject({ steps: 2, content: 'They are at it.\n\nAll done.' });
});

test('sub-agents end with the turn that started them, and say so before it is over', async () => {
  // Long enough that no child finishes by itself, so the ends seen below come from the parent.
  model.answerAlways([{ wait: 5000 }]);
  // The status in the newest progress event, read after the turn has returned.
  const lastWord = ({ heard }: Awaited<ReturnType<typeof playParent>>) =>
    heard('agent/subagent-progress').at(-1)?.subagent.status;
  const controller = new AbortController();
  const cancelled = await playParent(
    [
      [{ call: 'spawn_agent', args: task('one', { background: true }) }],
      [{ run: () => setTimeout(() => controller.abort(), 50) }, 'I wait.'],
    ],
    undefined,
    { signal: controller.signal },
  );
  expect([cancelled.result.reason, lastWord(cancelled)]).toEqual(['cancelled', 'cancelled']);
  // A child whose request to the model stayed open would hold the test up here.
  await Promise.all(model.requests.map(({ closed }) => closed));

  // Here the parent's own model fails, with retries switched off. The turn ends as an error, but
  // its child counts as cancelled and not as failed.
  const failed = await playParent(
    [[{ call: 'spawn_agent', args: task('two', { background: true }) }], [{ fail: 'broken' }]],
    undefined,
    { llmRetryDelays: [] },
  );
  expect([failed.result.reason, lastWord(failed)]).toEqual(['error', 'cancelled']);
});

test('the tools tell the states of sub-agents, and refuse what is too much', async () => {
  model.answerAlways([{ wait: 5000 }]);
  const { ctx } = agentTools();
  const controller = new AbortController();
  const call = {
    llm,
    contextLimit: 128_000,
    toolMeta: { agentId: 'a1', taskId: 't1' },
    signal: controller.signal,
    subagentAutoDeliver: false,
  };
  // Turns a refusal into its message, so that answers and failures can be compared as strings
  // alike.
  const tell = (answer: Promise<string>) => answer.catch((failure: Error) => failure.message);
  const spawn = (more = {}) =>
    tell(callTool(ctx, 'spawn_agent', task('one', { background: true }), { ...call, ...more }));
  const started = await Promise.all(Array.from({ length: 10 }, () => spawn()));
  const id = /subagentId: (.{36})\)/.exec(started[0]!)![1];
  // Ten children fill the limit. The eleventh comes from another task but is refused all the same,
  // because the count goes by agent.
  expect(await spawn({ toolMeta: { agentId: 'a1', taskId: 't2' } })).toBe(
    'Error: 每个 Agent 最多同时运行 10 个后台子 Agent；请先等待现有任务完成',
  );
  // Ten children are still running, yet the answer is about recursion: the depth is checked before
  // the limit.
  expect(await spawn({ spawnDepth: 1 })).toBe('Error: 子代理不能再创建子代理（防止递归）');

  expect(await tell(callTool(ctx, 'spawn_agent', { name: 'n' }, call))).toContain(
    'task_description is required',
  );

  const wait = (args: object) => tell(callTool(ctx, 'wait_for_subagents', args, call));
  expect(await wait({ subagent_ids: [] })).toBe('Error: provide at least one background subagent ID.');
  // The wait runs out after 0.05 seconds and tells the states as they are. An unknown id is listed
  // as not_found and doesn't spoil the answer for the other.
  expect(await wait({ subagent_ids: [id, 'x'], timeout_seconds: 0.05 })).toBe(
    `Sub-agent states: [{"id":"${id}","status":"running"},{"id":"x","status":"not_found","note":"unknown, expired, or owned by another Agent"}]. Results are delivered separately as notifications; continue when ready and do not invent missing results.`,
  );
  const listeners = () => getEventListeners(controller.signal, 'abort').length;
  const before = listeners();
  const pending = wait({ subagent_ids: [id] });
  // A new abort listener shows that the wait has begun. An earlier abort would test a call that
  // starts on a cancelled signal instead.
  await waitUntil(() => listeners() > before);
  controller.abort();
  expect(await pending).toBe('Error: 等待已随父回合取消，子 Agent 不再继续执行');
  expect(await spawn()).toBe('Error: 父回合已取消，未启动子 Agent');
  // A foreground call reports the abort in words of its own, unlike the background spawn above,
  // which says that nothing was started.
  expect(await tell(callTool(ctx, 'spawn_agent', task('sync'), call))).toBe(
    'Error: 子 Agent 已随父回合取消，尚未得到最终结果',
  );
  // The children may end a little after the abort; waiting for 0 keeps them from running on into
  // the next test.
  await waitUntil(() => subagents.cancelParent('a1') === 0);
});

test('a long result is cut, and says so', () => {
  const message = (length: number) =>
    buildResultMessage({
      id: 'i',
      status: 'completed',
      spec: { name: 'n' },
      output: 'x'.repeat(length),
    } as SubagentRecord);
  // Exactly 12,000 characters stay whole, one more brings the cut and its notice, and an empty
  // output is replaced by a fixed text.
  expect(message(12_000).display.text).toBe('x'.repeat(12_000));
  expect(message(12_001).display.text).toBe(`${'x'.repeat(12_000)}\n…（结果已截断，共 12001 字符）`);
  expect(message(0).display.text).toBe('子代理未产出结果');
});
