import { execFile } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend, waitUntil } from '../../../../../testing/backend.ts';
import { withModel } from '../../../../../testing/chat.ts';
import { type ModelServer, startModelServer } from '../../../../../testing/modelServer.ts';
import { startWeixinPlatform, type WeixinPlatform } from '../../../../../testing/weixinPlatform.ts';

const SORRY = '抱歉，暂时无法回复你的消息，请稍后再试。';
/** The built one, where there is one, starts in a third of the time. */
const PROGRAM = process.env.BACKEND
  ? join(dirname(process.env.BACKEND), 'services/connectors/weixin/tool/vnx-weixin.js')
  : join(import.meta.dirname, 'vnx-weixin.ts');

let model: ModelServer;
let platform: WeixinPlatform;
let backend: TestBackend;

beforeAll(async () => {
  model = await startModelServer();
  platform = await startWeixinPlatform();
  backend = await startBackend(withModel(model, { agents: ['ann'], env: platform.env }));
});
afterAll(async () => {
  // `start` leaves a daemon that outlives the call, so it has to end before the backend and the
  // platform it talks to. `run` also takes its paths from `backend`.
  await run('stop');
  await backend?.[Symbol.asyncDispose]();
  await platform?.[Symbol.asyncDispose]();
  await model?.close();
});

const home = () => join(backend.dataDir, 'weixin');
const stateFile = () => join(home(), 'state.json');

/** Runs the tool; the answer is what it prints for programs. */
const run = (...args: string[]) =>
  new Promise<any>(resolve => {
    // Spread last into the environment, so these two folders win over whatever the developer's own
    // shell has set.
    const places = { VANTREL_DATA_DIR: backend.dataDir, VNX_WEIXIN_HOME: home() };
    const env = { ...process.env, ...platform.env, ...places };
    // A failing command resolves too, with its exit code beside the printed JSON, so that tests
    // can expect a refusal like any other answer.
    execFile(process.execPath, [PROGRAM, ...args, '--json'], { env }, (error, stdout) =>
      resolve(error ? { code: error.code, ...JSON.parse(stdout) } : JSON.parse(stdout || 'null')),
    );
  });

test('logs in, answers in the place of the workbench, and makes room for it', async () => {
  expect(await run('start')).toEqual({ code: 1, success: false, error: '请先 login 扫码连接微信' });
  expect(await run('login', '--no-wait')).toMatchObject({ status: 'waiting' });
  // Set between the two commands, so that `login --no-wait` still sees a waiting code and the next
  // look finds it confirmed.
  platform.login = { status: 'confirmed' };
  expect(await run('login-status')).toEqual({ status: 'confirmed', owner: platform.owner });
  expect(await run('agents', 'sync')).toMatchObject({ agents: { ann: { alias: 'Agent ann' } } });
  expect(await run('agents', 'bind', '--agent', 'ann', '--alias', 'A')).toMatchObject({ id: 'ann' });

  expect(await run('start')).toMatchObject({ status: 'started' });
  platform.say('@A hello');
  await waitUntil(() => platform.sent().length > 0, 60_000);
  expect(platform.sent()).toEqual(['Hello.']);
  expect(await run('start')).toMatchObject({ status: 'already_running' });
  // No message has the key `x`, yet the answer asks for `stop`: a running daemon is noticed before
  // the key is looked up.
  expect(await run('pending', 'retry', '--key', 'x')).toMatchObject({
    success: false,
    error: expect.stringMatching(/^请先 stop/),
  });
  // Two answers for two messages: the first hangs until its turn is cancelled, the second fails
  // with 401. Both must end in the apology.
  model.answer([{ until: new Promise(() => {}) }], { status: 401, body: {} });
  platform.say('and now?');
  // The greeting was request one. Only when a second has arrived is there a turn for the cancel
  // call to end.
  await waitUntil(() => model.requests.length > 1, 60_000);
  platform.say('still there?');
  await backend.json('/api/crewai/chat/cancel-agent/ann', { method: 'POST' });
  await waitUntil(() => platform.sent().length > 2, 60_000);
  expect(platform.sent().slice(1)).toEqual([SORRY, SORRY]);
  expect(await run('stop')).toMatchObject({ status: 'stopped' });
  // The three processed messages are the greeting and the two that ended in an apology; those
  // count as dealt with as well.
  expect(await run('status')).toMatchObject({
    processed: 3,
    pending: 0,
    daemon: null,
    weixin: { connected: true },
  });
  expect(JSON.stringify(await run('status'))).not.toContain('secret');
  // The owner has written before, so a context token is stored for them. Nobody called eve has,
  // and `send` refuses to begin a conversation.
  expect(await run('send', '--to', platform.owner, '--text', 'News')).toMatchObject({ accepted: true });
  expect(await run('send', '--to', 'eve', '--text', 'News')).toMatchObject({ success: false });
});

test('mends the queue, and writes nothing when it refuses to', async () => {
  // The milliseconds follow from the hours: 12 × 3,600,000 = 43,200,000.
  expect(await run('pending', 'policy', '--max-attempts', '4', '--max-age-hours', '12')).toEqual({
    policy: { maxAttempts: 4, maxAgeHours: 12, maxAgeMs: 43_200_000 },
  });
  expect(await run('pending', 'policy', '--max-attempts', '0')).toMatchObject({ code: 1, success: false });
  const message = { message_id: 'm', from_user_id: platform.owner };
  const letter = { message, attempts: 4, lane: 'lane', seq: 1, reason: 'max_attempts', agentId: 'ann' };
  const state = JSON.parse(readFileSync(stateFile(), 'utf8'));
  // One letter for each case: a call of unknown outcome without a task ID, an accepted one with
  // its ID, a discarded one, and one that doesn't say which agent it was for.
  state.deadLetters = {
    open: { ...letter, invokeState: 'uncertain', taskId: null },
    done: { ...letter, invokeState: 'accepted', taskId: 'nr-1' },
    gone: { ...letter, discarded: true },
    bare: { message },
  };
  // Letters carry no history themselves. The two entries in their lane are what the restored tasks
  // must show below.
  state.histories.lane = [
    { role: 'user', content: 'a' },
    { role: 'assistant', content: 'b' },
  ];
  writeFileSync(stateFile(), JSON.stringify(state));
  const before = readFileSync(stateFile(), 'utf8');
  const refusals: [string[], RegExp][] = [
    [['pending', 'retry', '--key', 'open'], /recover/],
    [['pending', 'retry', '--key', 'gone'], /discarded.*terminal/],
    [['recover', '--key', 'gone', '--task-id', 'nr-2'], /discarded.*terminal/],
    [['recover', '--key', 'bare', '--task-id', 'nr-2'], /Agent.*metadata/],
    [['pending', 'discard', '--key', 'done'], /--yes/],
  ];
  for (const [args, error] of refusals)
    expect(await run(...args)).toMatchObject({ success: false, error: expect.stringMatching(error) });
  // Compares the whole text, so even a rewrite with equal content but another layout would fail.
  expect(readFileSync(stateFile(), 'utf8')).toBe(before);

  expect(await run('recover', '--key', 'open', '--task-id', 'nr-2')).toEqual({ status: 'attached' });
  expect(await run('pending', 'retry', '--key', 'done')).toEqual({ status: 'requeued' });
  const { tasks, pending, deadLetters } = JSON.parse(readFileSync(stateFile(), 'utf8'));
  expect(tasks).toMatchObject({
    open: { taskId: 'nr-2', invokeState: 'accepted', history: [{}, {}] },
    done: { taskId: 'nr-1', invokeState: 'accepted', history: [{}, {}] },
  });
  // Both letters had used up their 4 attempts. Counting starts again at 0, or the limit of 4 would
  // already be reached.
  expect(pending).toMatchObject({ open: { attempts: 0 }, done: { attempts: 0 } });
  expect(Object.keys(deadLetters)).toEqual(['gone', 'bare']);
});
