import { readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type BackendOptions, startBackend, type TestBackend } from '../../../../testing/backend.ts';
import { say, withModel } from '../../../../testing/chat.ts';
import { type FeishuPlatform, startFeishuPlatform } from '../../../../testing/feishuPlatform.ts';
import { type ModelServer, startModelServer, wordsOf } from '../../../../testing/modelServer.ts';

/** What people read in place of an answer. */
const SORRY = 'Sorry, your message can’t be answered right now; please try again later.';

let model: ModelServer;
let platform: FeishuPlatform;
let options: BackendOptions;
/**
 * Replaced after each kill; the helpers below read it on each call and so reach the new one.
 */
let backend: TestBackend;

beforeAll(async () => {
  model = await startModelServer();
  platform = await startFeishuPlatform();
  options = withModel(model, { agents: ['ann', 'ben'] });
  backend = await startBackend({
    env: options.env,
    // Only one `prepare` can be passed, so this one also runs that of the model's options.
    prepare(dataDir) {
      options.prepare!(dataDir);
      platform.install(dataDir);
    },
  });
});
// Ends them in reverse order; the question marks let it pass when the setup failed before all were
// there.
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
const answered = async (...texts: unknown[]) => {
  // Compares all that came after `seen`, so a message too many fails as well as a missing one.
  // With `seen` at 5 and two texts it expects exactly entries 5 and 6, then moves on to 7.
  await expect.poll(() => platform.sent.slice(seen).map(({ text }) => text)).toEqual(texts);
  seen += texts.length;
};
/**
 * How many entries of `platform.sent` are accounted for. It outlives restarts of the backend, as
 * the platform keeps running; a test that reads `sent` without `answered` has to raise it itself.
 */
let seen = 0;
/** What the connector has still to do. */
const open = async () => Object.fromEntries((await queue()).pending.map((m: any) => [m.text, m.status]));

test('creates the app, then signs the user in', async () => {
  expect(await post('start')).toMatchObject({ success: false, code: 'CONNECTOR_FEISHU_NOT_AUTHORIZED' });
  expect(await post('login')).toMatchObject({ success: true, loginStatus: 'waiting', verificationUrl: null });
  await expect.poll(link).toBe('https://open.feishu.cn/page/cli?user_code=1');
  platform.hasApp = true;
  // The same login goes on by itself from creating the app to signing the user in, so the link
  // changes without another request.
  await expect.poll(link).toMatch(/flow=1$/);
  expect(await status()).toMatchObject({
    authStatus: 'configured',
    botStatus: 'authorized',
    userStatus: 'missing',
  });
  const pending = { success: false, code: 'CONNECTOR_FEISHU_PENDING' };
  expect(await post('login/complete')).toMatchObject(pending);

  // A link that is about to expire is replaced; one that has expired makes room for another.
  platform.codeSeconds = 10;
  await post('login');
  platform.codeSeconds = 600;
  await post('login/poll');
  expect(await link()).toMatch(/flow=3$/);
  await post('login/poll');
  // The number in the link would rise if it were replaced; still 3 after another poll, the link
  // was kept.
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

  // Pressed by mistake, it changes nothing.
  expect(await post('login')).toMatchObject({ loginStatus: 'waiting', status: 'running' });
  const asBefore = { ...connected, status: 'running', verificationUrl: null };
  // Resolves once the platform is asked for the consent, so the cancellation surely meets a
  // completion that is under way.
  const isAsked = Promise.withResolvers<void>();
  platform.onConsent = () => {
    isAsked.resolve();
    return new Promise(() => {});
  };
  // Not awaited yet: the consent never settles, and only the cancellation ends this request.
  const completion = post('login/complete');
  await isAsked.promise;
  expect(await post('login/cancel')).toMatchObject(asBefore);
  expect(await completion).toMatchObject({ success: false, code: 'CONNECTOR_LOGIN_CANCELLED' });
  platform.onConsent = () => {};
  expect(await post('login/poll')).toMatchObject(asBefore);
});

test('answers in groups and alone, whoever was named last', async () => {
  // Replies are used up in the order of the questions. The last has 7000 times 5, thus 35,000
  // characters, and has to arrive as one text without its final space.
  model.answer('@everyone Hello', '-', 'long '.repeat(7000));
  platform.say('oc_1', 'nobody is meant');
  await answered(expect.stringMatching(/^Name an agent first/));
  platform.say('oc_1', '@Helper @Agent ann who are you?');
  await answered('@everyone Hello');
  // Names no agent, so it goes to ann, whom this chat named last.
  platform.say('oc_1', '@Helper and now?');
  await answered('-');
  // The name is found in other capitals and before a full-width comma, too.
  platform.say('oc_2', '@agent BEN，tell me all');
  await answered('long '.repeat(7000).trim());
  // These are all requests so far: the message that meant nobody never reached the model, and the
  // names were cut off before the agents read the rest.
  const asked = model.requests.map(({ body }) => wordsOf(body.messages.at(-1)));
  expect(asked).toEqual(['who are you?', 'and now?', 'tell me all']);

  // In groups, only who speaks to the bot itself hears that nobody is called so.
  platform.say('oc_3', '@Somebody hello', { chat_type: 'group' });
  const notFound = expect.stringMatching(/^There is no agent of this name/);
  platform.say('oc_3', '@Helper @Somebody hello');
  // A single text, though two messages came: the one in the group stayed without a word.
  await answered(notFound);
  const mentions = [{ key: '@_user_1', id: { open_id: 'ou_bot' }, name: 'Helper' }];
  platform.say('oc_4', '@Helper @Somebody hello', { chat_type: 'group', mentions });
  await answered(notFound);
  // The list has to match in full, so chats in which no agent was found were not added.
  expect(await status()).toMatchObject({
    bindings: { oc_1: 'ann', oc_2: 'ben' },
    allowChats: ['oc_1', 'oc_2'],
  });
});

test('goes on after lost connections and a time without network, which changes nobody’s login', async () => {
  // Goes offline before the stream drops, or the connector could be back at once.
  platform.isOnline = false;
  platform.dropStream();
  const lost = { status: 'degraded', lastError: expect.stringMatching(/tries again/) };
  await expect.poll(status).toMatchObject({ ...lost, authStatus: 'authorized', enabled: true });
  await post('stop');
  expect(await status()).toMatchObject({ status: 'stopped', lastError: null });
  await post('start');
  await expect.poll(status).toMatchObject(lost);
  platform.isOnline = true;
  await expect.poll(status).toMatchObject({ status: 'running' });

  // The network fails between the question and the answer.
  const away = Promise.withResolvers<void>();
  model.answer([{ until: away.promise }, { text: 'Back' }]);
  platform.say('oc_1', 'still there?');
  // The agent has to have the question before the network goes, so that only the way back fails.
  await expect.poll(open).toEqual({ 'still there?': 'waiting' });
  platform.isOnline = false;
  away.resolve();
  const unsent = { lastError: expect.stringMatching(/dial tcp/) };
  // Waits for a failed attempt; otherwise the network might be back before anything was sent.
  await expect.poll(queue).toMatchObject({ pending: [unsent] });
  platform.isOnline = true;
  await answered('Back');
});

test('sends what an agent has answered once the user has logged in again', async () => {
  const slow = Promise.withResolvers<void>();
  model.answer([{ until: slow.promise }, { text: 'Kept' }]);
  platform.say('oc_1', 'keep it');
  await expect.poll(open).toEqual({ 'keep it': 'waiting' });
  platform.hasUser = false;
  platform.refusal = { code: 99991400, message: 'request trigger frequency limit' };
  platform.dropStream();
  await expect.poll(status).toMatchObject({ enabled: true, status: 'degraded', authStatus: 'configured' });
  slow.resolve();
  // The queue shows a record with a reply as sending even while it waits for the platform, so this
  // tells that the agent has finished.
  await expect.poll(open).toEqual({ 'keep it': 'sending' });
  platform.refusal = null;
  await post('login');
  platform.hasUser = true;
  expect(await post('login/complete')).toMatchObject({ authStatus: 'authorized' });
  await answered('Kept');
  await expect.poll(status).toMatchObject({ status: 'running' });
});

test('goes on after a stop with what was asked, and forgets what the user discards', async () => {
  const slow = Promise.withResolvers<void>();
  model.answer([{ until: slow.promise }, { text: 'First' }], 'Second');
  platform.say('oc_1', 'first');
  platform.say('oc_1', 'second');
  // Both go to the same agent in the same chat, so the second isn't asked until the first is
  // answered.
  await expect.poll(open).toEqual({ first: 'waiting', second: 'queued' });
  await post('stop');
  expect(await queue()).toMatchObject({
    pending: [{ status: 'waiting' }, { status: 'queued' }],
    deadLetters: [],
  });
  slow.resolve();
  await post('start');
  await answered('First', 'Second');

  // This answer never ends; only discarding it makes room for the next question.
  model.answer([{ until: new Promise(() => {}) }], 'Fourth');
  platform.say('oc_1', '@Agent ann third');
  // Discards only after the model has been asked, so that a running question is hit, not a queued
  // one.
  await expect.poll(() => wordsOf(model.requests.at(-1)!.body.messages.at(-1))).toBe('third');
  const [{ key }] = (await queue()).pending;
  await post(`queue/${key}`, { action: 'discard', confirm: true });
  platform.say('oc_1', '@Agent ben fourth');
  await answered('Fourth');
  await expect.poll(queue).toEqual({ pending: [], deadLetters: [] });
});

test('sends an interrupted reply again, which the platform recognises', async () => {
  // The platform takes the message, but the call never returns, so the backend dies without
  // knowing that it arrived.
  platform.onSend = () => new Promise(() => {});
  model.answer('Once');
  platform.say('oc_1', 'say it once');
  await answered('Once');
  await backend.stop('SIGKILL');
  let again = 0;
  platform.onSend = () => again++;
  backend = await startBackend({ env: options.env, dataDir: backend.dataDir });
  await expect.poll(queue).toEqual({ pending: [], deadLetters: [] });
  // One more call reached the platform, yet nothing was added to what it sent: it knew the key.
  expect([again, platform.sent.length]).toEqual([1, seen]);
});

test('sends again by itself what was refused for a moment, under the same key and after a kill, too', async () => {
  // The keys under which this reply was tried; each follows its flag among the arguments.
  const tries = () =>
    platform.calls
      .filter(({ args }) => args.includes('Again'))
      .map(({ args }) => args[args.indexOf('--idempotency-key') + 1]);
  platform.refusal = { code: 230020, message: 'operation too frequent in this chat' };
  model.answer('Again', 'After that');
  platform.say('oc_1', 'say it again');
  platform.say('oc_1', 'and then?');
  platform.say('oc_9', 'hello');
  // A second try without any help shows the repetition before the kill tests it across a restart.
  await expect.poll(() => tries().length).toBe(2);
  await backend.stop('SIGKILL');
  platform.refusal = null;
  backend = await startBackend({ env: options.env, dataDir: backend.dataDir });
  const sent = () => platform.sent.slice(seen).map(({ chatId, text }) => `${chatId}: ${text}`);
  const hint = expect.stringMatching(/^oc_9: Name an agent first/);
  // Chats don't wait for each other, so the texts are compared sorted, where "After" comes before
  // "Again"; the next check looks at the real order within oc_1.
  await expect.poll(() => sent().sort()).toEqual(['oc_1: After that', 'oc_1: Again', hint]);
  expect(sent().indexOf('oc_1: Again')).toBeLessThan(sent().indexOf('oc_1: After that'));
  expect(new Set(tries()).size).toBe(1);
  // Three messages were read here without `answered`.
  seen += 3;
  await expect.poll(queue).toEqual({ pending: [], deadLetters: [] });
});

test('tells people that a kill has taken their answer, which the platform doesn’t take for the answer that follows', async () => {
  // The model begins its answer and never ends it, so the kill comes in the middle.
  const cut = () => model.answer([{ text: 'Half' }, { until: new Promise(() => {}) }]);
  cut();
  cut();
  const requests = model.requests.length;
  platform.say('oc_old', '@Agent ann from before');
  platform.say('oc_new', '@Agent ben from now');
  // Two different agents work at the same time; both must have been asked before the kill.
  await expect.poll(() => model.requests.length).toBe(requests + 2);
  await backend.stop('SIGKILL');
  // Whoever wrote before people were told will not be told now.
  const file = join(backend.dataDir, 'connectors', 'feishu', 'state.json');
  // The file can be changed only while no backend runs that would write it again.
  const state = JSON.parse(readFileSync(file, 'utf8'));
  for (const record of Object.values<any>(state.pending))
    if (record.chatId === 'oc_old') delete record.expectsWord;
  writeFileSync(file, JSON.stringify(state));
  // Holds back the notice, so that the queue can be looked at before anything goes out. The notice
  // itself isn't listed as pending.
  platform.refusal = { code: 99991400, message: 'request trigger frequency limit' };
  backend = await startBackend({ env: options.env, dataDir: backend.dataDir });
  const lastError = 'Vantrel ended before the agent had answered';
  const left = { status: 'failed', lastError };
  await expect.poll(queue).toMatchObject({ pending: [], deadLetters: [left, left] });
  expect(platform.sent).toHaveLength(seen);
  platform.refusal = null;
  // Two questions failed, but just one notice comes: the record without `expectsWord` stays
  // silent.
  await answered(SORRY);

  model.answer('Here');
  const { key } = (await queue()).deadLetters.find(({ chatId }: any) => chatId === 'oc_new');
  await post(`queue/${key}`, { action: 'retry' });
  await answered('Here');
  const [sorry, answer] = platform.sent.slice(-2);
  expect([sorry!.chatId, answer!.key]).toEqual(['oc_new', `vantrel:${key}`]);
  // Under the same key, the platform would take the answer for a repetition of the notice and drop
  // it.
  expect(sorry!.key).not.toBe(answer!.key);
  await expect.poll(queue).toMatchObject({ deadLetters: [{ chatId: 'oc_old' }] });
});

test('lets agents use the tool with the files of their own workspace', async () => {
  // The text names a file with @, relative to the folder in which the tool runs; what arrives is
  // its content.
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
  // Asked in the app and not on the platform, so "Sent." doesn't show up among the sent messages.
  await say(backend, 'ann', 'Send them my notes');
  await answered('From my notes');
  // The data folder may lie behind a symbolic link, while the tool reports the resolved path.
  expect(platform.calls.at(-1)!.folder).toBe(realpathSync(workspace));
});

// Has to stay last, as no backend runs afterwards.
test('ends with the backend, and leaves the service of the tool nothing to do', async () => {
  await backend.stop();
  expect(backend.output()).not.toContain('takes too long');
  expect(platform.isHeard()).toBe(false);
  expect(platform.calls.at(-1)!.args).toEqual(['event', 'stop']);
});
