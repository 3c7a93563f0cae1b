/*
 * Tests the connector inside a running backend, through its HTTP routes, with a model server and a
 * WeChat platform under the tests' control. Messages go in with `platform.say`, pass through an
 * agent and come back in `platform.sent`, while the queue and the files show what is still open.
 * The tests are one long story: login, talks, the count of messages seen and the standing model
 * answer carry over from one to the next, so they can't run alone or in another order. Several
 * kill the backend, change `state.json` and start it again on the same folder.
 */
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type BackendOptions, startBackend, type TestBackend } from '../../../../testing/backend.ts';
import { withModel } from '../../../../testing/chat.ts';
import {
  type ModelRequest,
  type ModelServer,
  startModelServer,
  wordsOf,
} from '../../../../testing/modelServer.ts';
import { startWeixinPlatform, type WeixinPlatform } from '../../../../testing/weixinPlatform.ts';

/** What people read in place of an answer. */
const SORRY = 'Sorry, your message can’t be answered right now; please try again later.';

let model: ModelServer;
let platform: WeixinPlatform;
/**
 * Kept for the restarts, which need the same environment to find the platform again.
 */
let options: BackendOptions;
let backend: TestBackend;

beforeAll(async () => {
  model = await startModelServer();
  platform = await startWeixinPlatform();
  options = withModel(model, { agents: ['ann', 'ben'], env: platform.env });
  backend = await startBackend(options);
});
afterAll(async () => {
  // The platform notes calls it finds wrong while the tests run; this turns such notes into a
  // failure.
  expect(platform.faults).toEqual([]);
  await backend?.[Symbol.asyncDispose]();
  await platform?.[Symbol.asyncDispose]();
  await model?.close();
});

const post = (action: string, body: object = {}) =>
  backend.json(`/api/connectors/weixin/${action}`, { body });
const status = async () => (await backend.json('/api/connectors')).connectors[0];
const queue = async () => (await backend.json('/api/connectors/weixin/queue')).queue;
/**
 * Looks up the folder at each call, because `backend` is replaced when a test restarts it.
 */
const file = (name: string) => join(backend.dataDir, 'connectors', 'weixin', name);
/**
 * The last user message is the question at hand; those before it belong to the history.
 */
const questionOf = ({ body }: ModelRequest) => wordsOf(body.messages.findLast((m: any) => m.role === 'user'));
/**
 * Counts what the owner has received and a test has already checked. A test that reads
 * `platform.sent` directly has to move it on itself.
 */
let seen = 0;
/** What the owner was told since the last time; the answers of several agents come in any order. */
const answered = async (...texts: (string | RegExp)[]) => {
  // Sorted, so expected texts must be given in that order as well: capitals come before small
  // letters, as in "There", "You", "to three".
  const news = () => platform.sent().slice(seen).sort();
  const expected = texts.map(text => (typeof text === 'string' ? text : expect.stringMatching(text)));
  // Compares everything new, so a message too many fails just like a missing one.
  await expect.poll(news).toEqual(expected);
  seen += texts.length;
};
/** What the connector has still to do. It hears a moment later than the owner that a reply has arrived. */
const open = async () => Object.fromEntries((await queue()).pending.map((m: any) => [m.text, m.status]));

test('logs in by a code, with the digits that the phone shows', async () => {
  expect(await post('start')).toMatchObject({ success: false, code: 'CONNECTOR_WEIXIN_NOT_CONNECTED' });
  expect(await post('login')).toEqual({ success: true, status: 'waiting' });
  expect(await status()).toMatchObject({ authStatus: 'waiting', loginStatus: 'waiting' });
  const code = await backend.request('/api/connectors/weixin/qr');
  expect([code.status, code.headers.get('content-type')]).toEqual([200, 'image/png']);
  expect(await post('login/poll')).toMatchObject({ loginResult: 'waiting', qrRefreshed: false });
  platform.login = { status: 'need_verifycode' };
  // The request for digits has to be seen before they are sent along with the next poll.
  await expect.poll(() => post('login/poll')).toMatchObject({ wantsLoginCode: true });
  platform.login = { status: 'confirmed' };
  expect(await post('login/poll', { code: '42' })).toMatchObject({
    loginResult: 'confirmed',
    authStatus: 'authorized',
  });
  expect(platform.digits).toBe('42');
  // The person who scanned the code is the one allowed to write; nobody had to be entered by hand.
  expect(await post('start')).toMatchObject({
    status: 'running',
    accountLabel: 'bot-1',
    allowFrom: [platform.owner],
  });
  expect(JSON.stringify(await status())).not.toContain('secret');
  // The mask drops the bits for the file type. What remains must let the owner read and write and
  // nobody else do anything.
  expect(statSync(file('credentials.json')).mode & 0o777).toBe(0o600);
});

test('asks two agents by turns, each in a talk of its own', async () => {
  // Repeats the question in the answer, so a test can tell which question was answered. It stays
  // in force for later tests, where answers queued with `model.answer` come first.
  model.answerAlways(request => `to ${questionOf(request)}`);
  platform.say('hello');
  await answered(/Name an agent first/);
  platform.say('@agent ann one');
  await answered('to one');
  platform.say('@ben two');
  await answered('to two');
  // Ben was asked last, so "three" reaches ann only if the command has changed who is being talked
  // to.
  platform.say('/use Agent ann');
  platform.say('three');
  platform.say('@Nobody four');
  platform.say('@ann from a group', { group_id: 'g' });
  platform.say('@ann from a stranger', { from_user_id: 'eve' });
  await answered(
    'There is no agent called “Nobody”. Send /agents to see them all.',
    'You are now talking to @Agent ann. Just write your request.',
    'to three',
  );
  // Ann's request holds her own earlier exchange and nothing of "two", which went to ben.
  const said = model.requests.at(-1)!.body.messages.filter(({ role }: any) => role !== 'system');
  expect(said.map(wordsOf)).toEqual(['one', 'to one', 'three']);
  expect(platform.sent('eve')).toEqual([]);
  await expect.poll(open).toEqual({});
  const { processed, tasks, syncBuf } = JSON.parse(readFileSync(file('state.json'), 'utf8'));
  // The six are "hello", "one", "two", the command, "three" and the message to nobody. Those from
  // the group and the stranger are not among them, and no open task remains.
  expect([processed.length, new Set(processed).size, tasks]).toEqual([6, 6, {}]);
  expect(syncBuf).toMatch(/^cursor-/);
});

test('sends a long reply whole and once, though a part of it fails', async () => {
  // The length is 2999 + 2 + 6000 = 9001 UTF-16 units. The emoji takes units 2999 and 3000, so a
  // cut after 3000 units would split it in half.
  const reply = `${'長'.repeat(2999)}😀${'文'.repeat(6000)}`;
  model.answer(reply);
  let sends = 0;
  platform.onSend = () => (++sends === 2 ? { ret: 1, errmsg: 'rejected' } : undefined);
  platform.say('tell me all');
  await expect.poll(() => platform.sent().slice(seen).join('')).toBe(reply);
  // Five attempts and four messages delivered: only the rejected part was sent again.
  expect([sends, platform.sent().length - seen]).toEqual([5, 4]);
  // `answered` wasn't used here, so the count is moved on by hand, past all parts of the reply.
  seen = platform.sent().length;
  platform.onSend = () => undefined;
});

test('goes on after a time without network, and nobody waits for a slow agent of others', async () => {
  // Holds ann's answer back until the test lets it go, which is done while the platform is
  // offline.
  const away = Promise.withResolvers<void>();
  model.answer([{ until: away.promise }, { text: 'slow' }]);
  platform.say('@ann be slow');
  // Makes sure ann has taken the next message before ben is asked; her slow answer is queued for
  // whoever asks the model first.
  await expect.poll(open).toEqual({ 'be slow': 'waiting' });
  platform.say('@ben be quick');
  await answered('to be quick');
  await platform.setOnline(false);
  away.resolve();
  const lost = { lastError: expect.stringContaining('Weixin network sendmessage') };
  // The queue shows the technical error of the one message, while the connector's status below has
  // a sentence for the user.
  await expect.poll(queue).toMatchObject({ pending: [lost] });
  const lastError = 'WeChat can’t be reached now. The connector tries again by itself';
  await expect.poll(status).toMatchObject({ status: 'degraded', lastError });
  // Switched off, it tries nothing.
  await post('stop');
  expect(await status()).toMatchObject({ status: 'stopped', lastError: null });
  await platform.setOnline(true);
  await post('start');
  // The reply finished offline and was kept through `stop`. The question after it shows that
  // receiving works again too.
  await answered('slow');
  platform.say('@ben back?');
  await answered('to back?');
  expect((await status()).lastError).toBeNull();
});

test('neither asks an agent twice nor loses a reply when the backend is killed', async () => {
  const requests = model.requests.length;
  // The platform gets this reply but doesn't respond, so the backend dies not knowing whether it
  // was accepted.
  platform.onSend = text => (text === 'to sent' ? new Promise(() => {}) : undefined);
  // Leaves ann's turn in the middle: half an answer is there and the end doesn't come.
  model.answer([{ text: 'Half' }, { until: new Promise(() => {}) }]);
  platform.say('@ann asked');
  await expect.poll(open).toEqual({ asked: 'waiting' });
  platform.say('@ben sent');
  await expect.poll(open).toEqual({ asked: 'waiting', sent: 'sending' });
  // Gives the backend no chance to tidy up. Whatever the next start knows must already be in the
  // file.
  await backend.stop('SIGKILL');
  platform.onSend = () => undefined;
  const state = JSON.parse(readFileSync(file('state.json'), 'utf8'));
  const [key, sentKey] = Object.keys(state.pending);
  // Builds the third case by hand: stopped while calling the agent, before a task ID came back. A
  // lane of its own keeps it from waiting behind the question it was copied from.
  const calling = { ...state.tasks[key!], taskId: null, invokeState: 'calling', lane: 'x' };
  state.tasks['1'] = calling;
  state.pending['1'] = { ...state.pending[key!], lane: 'x' };
  // Since it was to be tried again, the clock was set back.
  state.pending[sentKey!].nextRetryAt = '2099-01-01T00:00:00.000Z';
  writeFileSync(file('state.json'), JSON.stringify(state));

  backend = await startBackend({ env: options.env, dataDir: backend.dataDir });
  // One for each of the questions to which nobody knows an answer.
  await answered(SORRY, SORRY, 'to sent');
  // The call of unknown outcome stays and needs a person's decision, as the agent may have been
  // asked. The broken turn has surely failed, so it may be tried again.
  await expect.poll(queue).toMatchObject({
    pending: [{ key: '1', status: 'uncertain', needsReconciliation: true, isRetryable: false }],
    deadLetters: [{ key, status: 'failed', text: 'asked', isRetryable: true }],
  });
  // Two requests for "asked" and "sent", and none from the restart: the finished reply was sent
  // from what was stored.
  expect(model.requests.length).toBe(requests + 2);

  expect(await post(`queue/${key}`, { action: 'retry' })).toEqual({ success: true, status: 'requeued' });
  await answered('to asked');
  expect(await post('queue/1', { action: 'retry' })).toMatchObject({ success: false });
  // Since a retry might ask the agent a second time, discarding with a confirmation is the way out
  // that is left.
  expect(await post('queue/1', { action: 'discard', confirm: true })).toEqual({
    success: true,
    status: 'discarded',
  });
  await expect.poll(queue).toEqual({ pending: [], deadLetters: [] });
});

test('keeps an answer for a service that takes nothing for the moment, but no longer than an hour', async () => {
  const refuse = (text: string) => (text === 'to busy' ? { errcode: 503, errmsg: 'busy' } : undefined);
  platform.onSend = refuse;
  platform.say('@ben busy');
  // A service that is busy costs no attempt: the count stays 0 while the message keeps its place.
  const waits = { lastError: 'Weixin API 503: busy', attempts: 0, status: 'sending' };
  await expect.poll(queue).toMatchObject({ pending: [waits] });
  platform.onSend = () => undefined;
  await answered('to busy');

  // Others wait behind it, and it may be this one that the service can't take.
  platform.onSend = refuse;
  platform.say('@ben busy');
  platform.say('@ben after that');
  // The second message has to stand behind the refused one first, or its later answer wouldn't
  // prove that the way was cleared.
  await expect.poll(queue).toMatchObject({ pending: [waits, { text: 'after that' }] });
  await backend.stop('SIGKILL');
  const state = JSON.parse(readFileSync(file('state.json'), 'utf8'));
  const [first]: any[] = Object.values(state.pending);
  // Sets the first refusal back by 60 × 60,000 ms, one hour, so that the limit is reached without
  // waiting. The backend is down at this point and can't write over the change.
  first.refusedSince = new Date(Date.now() - 60 * 60_000).toISOString();
  writeFileSync(file('state.json'), JSON.stringify(state));
  backend = await startBackend({ env: options.env, dataDir: backend.dataDir });
  await answered('to after that');
  const { deadLetters } = await queue();
  // Giving up isn't losing: the message moves to the dead letters, from where a retry brings the
  // answer once the service takes it.
  expect(deadLetters).toMatchObject([{ text: 'busy', isRetryable: true }]);
  platform.onSend = () => undefined;
  await post(`queue/${deadLetters[0].key}`, { action: 'retry' });
  await answered('to busy');
});

test('says that the code has to be scanned again, and then sends what has waited for it', async () => {
  // Sending is refused first and receiving after it, so one message is stuck with its answer ready
  // and the next isn't even fetched.
  platform.onSend = () => ({ errcode: -14, errmsg: 'session timeout' });
  platform.say('@ben answered');
  await expect.poll(open).toEqual({ answered: 'sending' });
  platform.refusal = { errcode: -14, errmsg: 'session timeout' };
  platform.say('@ben unheard');
  const lastError = 'The WeChat login has ended. Scan the code again';
  const loggedOut = { status: 'degraded', authStatus: 'unauthorized', loginStatus: 'idle', lastError };
  await expect.poll(status).toMatchObject(loggedOut);
  await backend.stop('SIGKILL');
  const state = JSON.parse(readFileSync(file('state.json'), 'utf8'));
  for (const record of Object.values<any>(state.pending)) record.queuedAt = '2026-12-01T00:00:00.000Z';
  writeFileSync(file('state.json'), JSON.stringify(state));
  backend = await startBackend({ env: options.env, dataDir: backend.dataDir });
  // The login is gone but the connector is still switched on. That is why the new login below is
  // enough and no `start` follows it.
  expect(await status()).toMatchObject({ enabled: true, authStatus: 'unauthorized' });
  platform.refusal = null;
  platform.onSend = () => undefined;
  platform.bot = 'bot-2';
  await post('login');
  await expect.poll(() => post('login/poll')).toMatchObject({ loginResult: 'confirmed' });
  await expect.poll(status).toMatchObject({ status: 'running' });
  platform.say('again');
  // Listed in sorted order, not in order of arrival. The new bot delivers both the kept answer and
  // the message that nobody had fetched.
  await answered('to again', 'to answered', 'to unheard');
  expect(await status()).toMatchObject({ accountLabel: 'bot-2', lastError: null });
});

test('whoever connects the bot takes the place of the one before, and what other programs have written stays', async () => {
  await post('stop');
  // Lays the given fields over what the file holds, as another program would that changes just its
  // own part.
  const change = (name: string, more: object) =>
    writeFileSync(file(name), JSON.stringify({ ...JSON.parse(readFileSync(file(name), 'utf8')), ...more }));
  const former = platform.owner;
  change('config.json', { allowFrom: [former, 'eve'] });
  change('state.json', { processed: ['seen elsewhere'] });
  expect(await status()).toMatchObject({ allowFrom: [former, 'eve'] });
  // Changing the bindings must begin from the file and not from an older copy in memory, or the
  // entry just written would vanish.
  await backend.json('/api/connectors/weixin', { method: 'PATCH', body: { bindings: {} } });
  expect(JSON.parse(readFileSync(file('state.json'), 'utf8')).processed).toEqual(['seen elsewhere']);

  await post('logout');
  platform.owner = 'bob@im.wechat';
  platform.bot = 'bot-3';
  await post('login');
  await expect.poll(() => post('login/poll')).toMatchObject({ loginResult: 'confirmed' });
  // The new owner takes the former one's place in the list, while eve, who was added by hand,
  // keeps hers.
  expect(await post('start')).toMatchObject({ allowFrom: [platform.owner, 'eve'] });

  // Until the next one has scanned the code, this one is answered.
  platform.login = { status: 'wait' };
  // A new code doesn't end the present connection. The login is left waiting so that both can be
  // seen at once.
  await post('login');
  expect(await status()).toMatchObject({ status: 'running', loginStatus: 'waiting' });
  platform.say('@ben from before', { from_user_id: former });
  platform.say('@ben from now');
  await expect.poll(() => platform.sent()).toEqual(['to from now']);
  // `seen` still counts the former owner's messages, so an equal length means their question got
  // no answer.
  expect(platform.sent(former)).toHaveLength(seen);
  expect(await post('login/cancel')).toMatchObject({ status: 'running', loginStatus: 'connected' });
  await platform.setOnline(false);
  expect(await post('login')).toMatchObject({ success: false, code: 'CONNECTOR_LOGIN_UNREACHABLE' });
  await platform.setOnline(true);
});

test('tells who still waits when somebody else connects the bot, or the user disconnects it', async () => {
  const former = platform.owner;
  const askInVain = async () => {
    // This answer has no end, so the question stays open until the connector gives it up.
    model.answer([{ until: new Promise(() => {}) }]);
    platform.say('@ben and then?');
    await expect.poll(open).toEqual({ 'and then?': 'waiting' });
  };
  await askInVain();
  platform.owner = 'carl@im.wechat';
  platform.bot = 'bot-4';
  await post('login');
  // The test before left the platform waiting for a scan, so it has to be told that this one is
  // confirmed.
  platform.login = { status: 'confirmed' };
  await expect.poll(() => post('login/poll')).toMatchObject({ loginResult: 'confirmed' });
  // The apology goes to the person who asked, although the bot now belongs to somebody else.
  await expect.poll(() => platform.sent(former).at(-1)).toBe(SORRY);
  const lastError = 'Somebody else has connected WeChat since';
  expect((await queue()).deadLetters).toMatchObject([{ senderId: former, text: 'and then?', lastError }]);

  await expect.poll(status).toMatchObject({ status: 'running', accountLabel: 'bot-4' });
  // Ends the turn still hanging from the first question, so that ben is free when he is asked
  // again.
  await backend.json('/api/crewai/chat/cancel-agent/ben', { method: 'POST' });
  await askInVain();
  await post('logout');
  // Disconnecting sends the apology as well, and this owner has received nothing else.
  expect(platform.sent()).toEqual([SORRY]);
});
