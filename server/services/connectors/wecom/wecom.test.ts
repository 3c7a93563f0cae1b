import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  type BackendOptions,
  startBackend,
  type TestBackend,
  waitUntil,
} from '../../../../testing/backend.ts';
import { say, withModel } from '../../../../testing/chat.ts';
import { type ModelRequest, type ModelServer, startModelServer } from '../../../../testing/modelServer.ts';
import { startWecomPlatform, type WecomPlatform } from '../../../../testing/wecomPlatform.ts';

let model: ModelServer;
let platform: WecomPlatform;
let options: BackendOptions;
let backend: TestBackend;

beforeAll(async () => {
  model = await startModelServer();
  platform = await startWecomPlatform();
  options = withModel(model, { agents: ['ann', 'ben'], env: platform.env });
  backend = await startBackend(options);
  await platform.connect(backend.dataDir);
  expect(await post('start')).toMatchObject({ success: true, status: 'running', accountLabel: 'WeCom bot' });
});
afterAll(async () => {
  await backend?.[Symbol.asyncDispose]();
  await platform?.[Symbol.asyncDispose]();
  await model?.close();
});

const post = (action: string, body: object = {}) => backend.json(`/api/connectors/wecom/${action}`, { body });
const queue = async () => (await backend.json('/api/connectors/wecom/queue')).queue;
const status = async () =>
  (await backend.json('/api/connectors')).connectors.find(({ id }: any) => id === 'wecom');
const operate = async (chatId: string, action: string, more: object = {}) => {
  const { key } = (await queue()).deadLetters.find((letter: any) => letter.chatId === chatId);
  return post(`queue/${encodeURIComponent(key)}`, { action, ...more });
};
const answered = (chatId: string, ...answers: string[]) =>
  waitUntil(() => platform.sent(chatId).length >= answers.length, 20_000).finally(() =>
    expect(platform.sent(chatId)).toEqual(answers),
  );
/** What somebody asks, as the model gets it. */
const questionOf = ({ body }: ModelRequest) => body.messages.findLast((m: any) => m.role === 'user').content;

test('answers two chats side by side, each in order, and remembers what was said in it', async () => {
  const slow = Promise.withResolvers<void>();
  model.answerAlways(request => {
    const question = questionOf(request);
    return question === 'one' ? [{ until: slow.promise }, { text: 'to one' }] : `to ${question}`;
  });
  platform.say('c1', '@Helper @Agent ann, one');
  platform.say('c1', '@Helper two');
  platform.say('c2', '@agent BEN：three');
  platform.say('c3', '@Nobody four');
  platform.say('c3', 'five');
  await answered('c2', 'to three');
  expect(platform.sent('c1')).toEqual([]);
  // The user's own question waits for the answer that somebody else is waiting for.
  await say(backend, 'ann', 'mine');
  slow.resolve();
  await answered('c1', 'to one', 'to two');
  expect(platform.sent('c3')).toEqual([]);

  const second = model.requests.find(request => questionOf(request) === 'two')!;
  const said = second.body.messages.filter(({ role }: any) => role !== 'system').map((m: any) => m.content);
  expect(said).toEqual(['one', 'to one', 'two']);
  const { messages } = await backend.json('/api/messages/history?agentId=ann');
  expect(messages.map(({ from_agent: from, content }: any) => `${from}: ${content}`)).toEqual([
    'connector:wecom: one',
    'dashboard: mine',
    'ann: to one',
    'ann: to mine',
    'connector:wecom: two',
    'ann: to two',
  ]);
  // What people on the platform have asked for is no work that the user's agent has to look back at.
  expect(model.requests.some(({ body }) => JSON.stringify(body.tools).includes('finish_review'))).toBe(false);
});

/** Ends the backend in the middle, and starts it again. */
async function restart(change: (state: any) => void = () => {}) {
  await backend.stop('SIGKILL');
  const file = join(backend.dataDir, 'connectors', 'wecom', 'state.json');
  const state = JSON.parse(readFileSync(file, 'utf8'));
  change(state);
  writeFileSync(file, JSON.stringify(state));
  backend = await startBackend({ env: options.env, dataDir: backend.dataDir });
}

test('loses no question and sends no reply twice when the backend is killed', async () => {
  model.answerAlways(request => `to ${questionOf(request)}`);
  const sending = Promise.withResolvers<void>();
  platform.onSend = chatId => (chatId === 'sends' ? sending.promise : null);
  model.answer([{ text: 'Half' }, { until: new Promise(() => {}) }]);
  platform.say('asks', '@Agent ann first');
  await waitUntil(
    async () => (await queue()).pending.some(({ status }: any) => status === 'waiting'),
    20_000,
  );
  platform.say('asks', 'second');
  platform.say('sends', '@Agent ben third');
  platform.say('lost', '@Agent ben fourth');
  const statusOf = async () =>
    Object.fromEntries((await queue()).pending.map((m: any) => [m.text, m.status]));
  await waitUntil(async () => (await statusOf()).third === 'sending', 20_000);
  await answered('lost', 'to fourth');
  expect(await statusOf()).toEqual({ first: 'waiting', second: 'queued', third: 'sending' });

  await restart(({ pending }) => {
    // Between two moments, no test can end it: the agent was being asked.
    pending.asked = {
      ...pending[Object.keys(pending)[0]!],
      chatId: 'asked',
      status: 'invoking',
      taskId: undefined,
    };
  });
  sending.resolve();
  platform.onSend = () => null;
  await answered('asks', 'to second');
  const { pending, deadLetters } = await queue();
  expect(pending).toEqual([]);
  const outcomes = deadLetters.map(({ text, chatId, status }: any) => [chatId, text, status]);
  expect(outcomes.sort()).toEqual([
    ['asked', 'first', 'uncertain'],
    ['asks', 'first', 'failed'],
    ['sends', 'third', 'uncertain'],
  ]);
  expect(platform.sent('sends')).toEqual(['to third']);

  // An agent that has ended without an answer is asked anew. What may have arrived takes a confirmation.
  expect(await operate('asks', 'retry')).toEqual({ success: true });
  await answered('asks', 'to second', 'to first');
  expect(await operate('sends', 'retry')).toMatchObject({ success: false, code: 'CONNECTOR_CONFIRM_RETRY' });
  expect(await operate('sends', 'discard', { confirm: true })).toEqual({ success: true });
  expect(await operate('asked', 'retry', { confirm: true })).toEqual({ success: true });
  await answered('asked', 'to first');
  expect(await queue()).toEqual({ pending: [], deadLetters: [] });
});

test('sends a long reply in parts, and after a refusal those that are missing', async () => {
  const paragraphs = Array.from({ length: 60 }, (_, index) => `${index}${'长'.repeat(300)}`);
  model.answer(paragraphs.join('\n\n'));
  platform.onSend = () => {
    const isSecond = platform.sent('long').length === 1;
    platform.refusal = isSecond ? { errcode: 45009, errmsg: 'api freq out of limit' } : null;
  };
  platform.say('long', '@Agent ann tell me all');
  await waitUntil(async () => (await queue()).deadLetters.length === 1, 20_000);
  const [letter] = (await queue()).deadLetters;
  expect(letter).toMatchObject({
    status: 'uncertain',
    lastError: 'CLI exited with code 1: api freq out of limit (45009)',
  });
  platform.onSend = () => {};
  platform.refusal = null;
  await operate('long', 'retry', { confirm: true });
  await waitUntil(async () => (await queue()).pending.length === 0);
  expect(platform.sent('long')).toHaveLength(3);
  expect(platform.sent('long').join('\n\n')).toBe(paragraphs.join('\n\n'));
  expect(Math.max(...platform.sent('long').map(part => Buffer.byteLength(part)))).toBeLessThan(20_480);
});

test('goes on by itself after a time without network', async () => {
  platform.setOnline(false);
  platform.say('late', '@Agent ann are you there?');
  await waitUntil(async () => (await status()).status === 'degraded', 20_000);
  expect((await status()).lastError).toMatch(/error sending request/);
  platform.setOnline(true);
  await answered('late', 'to are you there?');
  await waitUntil(async () => (await status()).status === 'running', 20_000);
});

test('lets agents use the tool with the files of their own workspace', async () => {
  const call = (args: unknown) => [{ toolCall: { name: 'wecom_cli', arguments: { args } } }];
  const list = ['message', 'aibot', 'sessions', 'list', '-o'];
  model.answer(
    call([...list, 'chats.json']),
    call([...list, '../ben/chats.json']),
    call([...list, '/tmp/chats.json']),
    call('--help'),
    'Done.',
  );
  await say(backend, 'ann', 'Which chats are there?');
  const results = () => model.requests.at(-1)!.body.messages.filter(({ role }: any) => role === 'tool');
  await waitUntil(() => results().length === 4);
  const [own, foreign, temporary, wrong] = results().map(({ content }: any) => content);
  expect(own).toContain(join('workspace', 'ann', 'chats.json'));
  for (const refused of [foreign, temporary])
    expect(refused).toMatch(/^Command failed: Only files of your own workspace/);
  expect(wrong).toBe('Command failed: args must be an array of strings, for example ["--help"].');
});
