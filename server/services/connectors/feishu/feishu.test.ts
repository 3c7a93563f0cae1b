import { realpathSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  type BackendOptions,
  startBackend,
  type TestBackend,
  waitUntil,
} from '../../../../testing/backend.ts';
import { say, withModel } from '../../../../testing/chat.ts';
import { type FeishuPlatform, startFeishuPlatform } from '../../../../testing/feishuPlatform.ts';
import { type ModelServer, startModelServer } from '../../../../testing/modelServer.ts';

let model: ModelServer;
let platform: FeishuPlatform;
let options: BackendOptions;
let backend: TestBackend;

beforeAll(async () => {
  model = await startModelServer();
  platform = await startFeishuPlatform();
  options = withModel(model, { agents: ['ann', 'ben'] });
  backend = await startBackend({
    env: options.env,
    prepare(dataDir) {
      options.prepare!(dataDir);
      platform.install(dataDir);
    },
  });
});
afterAll(async () => {
  await backend?.[Symbol.asyncDispose]();
  await platform?.[Symbol.asyncDispose]();
  await model?.close();
});

const post = (action: string, body: object = {}) =>
  backend.json(`/api/connectors/feishu/${action}`, { body });
const status = async () =>
  (await backend.json('/api/connectors')).connectors.find(({ id }: any) => id === 'feishu');
const queue = async () => (await backend.json('/api/connectors/feishu/queue')).queue;
const link = () => status().then(({ verificationUrl }) => verificationUrl);
/** What was sent since the last time. */
const answered = async (...texts: string[]) => {
  await waitUntil(() => platform.sent.length >= seen + texts.length, 20_000);
  expect(platform.sent.slice(seen).map(({ text }) => text)).toEqual(texts);
  seen += texts.length;
};
let seen = 0;

test('creates the app, then signs the user in', async () => {
  expect(await post('start')).toMatchObject({ success: false, code: 'CONNECTOR_FEISHU_NOT_AUTHORIZED' });
  expect(await post('login')).toMatchObject({ success: true, loginStatus: 'waiting', verificationUrl: null });
  await waitUntil(async () => (await link()) === 'https://open.feishu.cn/page/cli?user_code=1');
  platform.hasApp = true;
  await waitUntil(async () => (await link()).endsWith('flow=1'));
  expect(await status()).toMatchObject({
    authStatus: 'configured',
    botStatus: 'authorized',
    userStatus: 'missing',
  });
  expect(await post('login/complete')).toEqual({
    success: false,
    error: 'CLI exited with code 1: authorization_pending',
  });

  // A link that is about to expire is replaced; one that has expired makes room for another.
  platform.codeSeconds = 10;
  await post('login');
  platform.codeSeconds = 600;
  await post('login/poll');
  expect(await link()).toMatch(/flow=3$/);
  await post('login/poll');
  expect(await link()).toMatch(/flow=3$/);
  platform.codeSeconds = -1;
  expect(await post('login/complete')).toMatchObject({
    success: false,
    code: 'CONNECTOR_FEISHU_CODE_EXPIRED',
  });
  platform.codeSeconds = 600;
  await post('login');

  platform.hasUser = true;
  const connected = { authStatus: 'authorized', loginStatus: 'connected', userLabel: 'Ann', lastError: null };
  expect(await post('login/complete')).toMatchObject(connected);
  expect(await post('start')).toMatchObject({ success: true, status: 'running' });
});

test('answers in groups and alone, whoever was named last', async () => {
  model.answer('@everyone Hello', '-', 'long '.repeat(7000));
  platform.say('oc_1', 'nobody is meant');
  platform.say('oc_1', '@Helper @Agent ann who are you?');
  await answered('@everyone Hello');
  platform.say('oc_1', '@Helper and now?');
  await answered('-');
  platform.say('oc_2', '@Agent ben，tell me all');
  await answered('long '.repeat(7000).trim());
  const asked = model.requests.map(({ body }) => body.messages.at(-1).content);
  expect(asked).toEqual(['who are you?', 'and now?', 'tell me all']);
  expect(await status()).toMatchObject({
    bindings: { oc_1: 'ann', oc_2: 'ben' },
    allowChats: ['oc_1', 'oc_2'],
  });
});

test('goes on after lost connections and a time without network, which changes nobody’s login', async () => {
  platform.isOnline = false;
  platform.dropStream();
  await waitUntil(async () => /tries again/.test((await status()).lastError), 20_000);
  expect(await status()).toMatchObject({ status: 'degraded', authStatus: 'authorized', enabled: true });
  platform.isOnline = true;
  await waitUntil(async () => (await status()).status === 'running', 20_000);

  // The network fails between the question and the answer.
  const away = Promise.withResolvers<void>();
  model.answer([{ until: away.promise }, { text: 'Back' }]);
  platform.say('oc_1', 'still there?');
  await waitUntil(async () => (await queue()).pending[0]?.status === 'waiting');
  platform.isOnline = false;
  away.resolve();
  await waitUntil(async () => (await queue()).pending[0]?.lastError);
  platform.isOnline = true;
  await answered('Back');
});

test('sends an interrupted reply again, which the platform recognises', async () => {
  platform.onSend = () => new Promise(() => {});
  model.answer('Once');
  platform.say('oc_1', 'say it once');
  await answered('Once');
  await backend.stop('SIGKILL');
  let again = 0;
  platform.onSend = () => again++;
  backend = await startBackend({ env: options.env, dataDir: backend.dataDir });
  await waitUntil(async () => (await queue()).pending.length === 0);
  expect(await queue()).toEqual({ pending: [], deadLetters: [] });
  expect([again, platform.sent.length]).toEqual([1, seen]);
});

test('lets agents use the tool with the files of their own workspace', async () => {
  const args = [
    'im',
    '+messages-send',
    '--chat-id',
    'oc_1',
    '--idempotency-key',
    'k',
    '--text',
    '@notes.txt',
  ];
  const workspace = join(backend.dataDir, 'workspace', 'ann');
  writeFileSync(join(workspace, 'notes.txt'), 'From my notes');
  model.answer([{ toolCall: { name: 'feishu_cli', arguments: { args } } }], 'Sent.');
  await say(backend, 'ann', 'Send them my notes');
  await answered('From my notes');
  expect(platform.calls.at(-1)!.folder).toBe(realpathSync(workspace));
});

test('ends with the backend, and leaves the service of the tool nothing to do', async () => {
  const started = performance.now();
  await backend.stop();
  expect(performance.now() - started).toBeLessThan(3000);
  expect(platform.isHeard()).toBe(false);
  expect(platform.calls.at(-1)!.args).toEqual(['event', 'stop']);
});
