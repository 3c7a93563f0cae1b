/*
 * Runs a backend against a simulated WeCom platform and a scripted model, and checks what people
 * in the chats read and what the queue keeps for the user. One platform, model and connector state
 * serve the tests in order, so they use different chat names. What is said reaches an agent only
 * with a later poll, which is why most checks repeat until they hold. Some tests kill the backend
 * and start another on the same data folder; the helpers read the shared variable at each call and
 * so reach the new one.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { type BackendOptions, startBackend, type TestBackend } from '../../../../testing/backend.ts';
import { say, withModel } from '../../../../testing/chat.ts';
import {
  type ModelRequest,
  type ModelServer,
  startModelServer,
  wordsOf,
} from '../../../../testing/modelServer.ts';
import { startWecomPlatform, type WecomPlatform } from '../../../../testing/wecomPlatform.ts';

/** What people read in place of an answer. */
const SORRY = 'Sorry, your message can’t be answered right now; please try again later.';

/**
 * Assigned in beforeAll; backend is assigned again whenever a test starts a new one.
 */
let model: ModelServer;
let platform: WecomPlatform;
let options: BackendOptions;
let backend: TestBackend;

// Model and platform come first, because the backend's options are made from them. The platform's
// connect needs the data folder of the running backend, and start is refused until the bot is
// authorised.
beforeAll(async () => {
  model = await startModelServer();
  platform = await startWecomPlatform();
  options = withModel(model, { agents: ['ann', 'ben'], env: platform.env });
  backend = await startBackend(options);
  await platform.connect(backend.dataDir);
  expect(await post('start')).toMatchObject({ success: true, status: 'running', accountLabel: 'WeCom bot' });
});
// If beforeAll fails halfway, some of these were never assigned; the optional calls let the others
// still be closed.
afterAll(async () => {
  await backend?.[Symbol.asyncDispose]();
  await platform?.[Symbol.asyncDispose]();
  await model?.close();
});

// Puts back the hooks and refusals that a test may have set, and the default answer, which repeats
// the question: 'one' gives 'to one'. Network, login, clock and closed chat aren't reset here, so
// a change to them lasts into the following tests.
beforeEach(() => {
  platform.clear();
  platform.refusal = null;
  platform.onSend = () => {};
  platform.repeat = content => content;
  platform.isPrivate = () => false;
  model.answerAlways(request => `to ${questionOf(request)}`);
});

const post = (action: string, body: object = {}) => backend.json(`/api/connectors/wecom/${action}`, { body });
/** What the connector has of some chats; a late answer in another one changes nothing. */
const queueOf =
  (...chats: string[]) =>
  async () => {
    const { queue } = await backend.json('/api/connectors/wecom/queue');
    const own = (list: any[]) => list.filter(({ chatId }) => chats.includes(chatId));
    return { pending: own(queue.pending), deadLetters: own(queue.deadLetters) };
  };
const status = async () =>
  (await backend.json('/api/connectors')).connectors.find(({ id }: any) => id === 'wecom');
/**
 * Works on the first dead letter of the chat and fails when there is none, so a test has to wait
 * for it first. The key contains a colon and is therefore encoded for the path.
 */
const operate = async (chatId: string, action: string, more: object = {}) => {
  const { key } = (await queueOf(chatId)()).deadLetters[0];
  return post(`queue/${encodeURIComponent(key)}`, { action, ...more });
};
/**
 * Compares the whole list, so an answer too many or in the wrong order fails like a missing one.
 * Polling ends at the first match, so a duplicate that comes later shows only in a later check.
 */
const answered = (chatId: string, ...answers: unknown[]) =>
  expect.poll(() => platform.sent(chatId)).toEqual(answers);
/** What it has still to do there. It hears a moment later than the chat that a reply has arrived. */
const openIn =
  (...chats: string[]) =>
  async () =>
    Object.fromEntries((await queueOf(...chats)()).pending.map((m: any) => [m.text, m.status]));
/** What was said last, as the model gets it, and the same without who has said it. */
const heardIn = ({ body }: ModelRequest) => wordsOf(body.messages.findLast((m: any) => m.role === 'user'));
/**
 * Takes off the speaker whom the model is told: 'ann: one' becomes 'one'.
 */
const questionOf = (request: ModelRequest) => heardIn(request).replace(/^\w+: /, '');

test('answers two chats side by side, each in order, and remembers what was said in it', async () => {
  const slow = Promise.withResolvers<void>();
  // Only the answer to 'one' is held back, which shows that it delays its own chat and not the
  // other.
  model.answerAlways(request => {
    const question = questionOf(request);
    return question === 'one' ? [{ until: slow.promise }, { text: 'to one' }] : `to ${question}`;
  });
  // Here the bot's name is learnt: 'Helper' stands right before a known agent. The next message
  // names only Helper, so what remains is 'two', and it goes to ann, to whom the chat last spoke.
  platform.say('c1', '@Helper @Agent ann, one');
  platform.say('c1', '@Helper two');
  // An agent's name counts in any case, and a full-width colon may follow it.
  platform.say('c2', '@agent BEN：three');
  // Nobody by this name is known, so the chat gets no agent, and 'five' has nobody to go to
  // either. In a group both pass in silence.
  platform.say('c3', '@Nobody four');
  platform.say('c3', 'five');
  await answered('c2', 'to three');
  // The second chat has its answer while the first still waits for 'one', and 'two' hasn't
  // overtaken it.
  expect(platform.sent('c1')).toEqual([]);
  // The user's own question waits for the answer that somebody else is waiting for.
  await say(backend, 'ann', 'mine');
  slow.resolve();
  await answered('c1', 'to one', 'to two');
  expect(platform.sent('c3')).toEqual([]);

  const second = model.requests.find(request => questionOf(request) === 'two')!;
  const said = second.body.messages.filter(({ role }: any) => role !== 'system').map(wordsOf);
  // The second request carries the first exchange of the chat, each question with its speaker, but
  // not the user's own 'mine'.
  expect(said).toEqual(['ann: one', 'to one', 'ann: two']);
  // The agent's history holds the chat's talk and the user's together. They are separated by the
  // word 'mine', because it isn't fixed where those rows fall among the others, except that 'to
  // mine' comes after 'to one'.
  const { messages } = await backend.json('/api/messages/history?agentId=ann');
  const rows = messages.map(({ from_agent: from, content }: any) => `${from}: ${content}`);
  const isOwn = (row: string) => row.endsWith('mine');
  expect(rows.filter((row: string) => !isOwn(row))).toEqual([
    'connector:wecom: one',
    'ann: to one',
    'connector:wecom: two',
    'ann: to two',
  ]);
  expect(rows.filter(isOwn)).toEqual(['dashboard: mine', 'ann: to mine']);
  expect(rows.indexOf('ann: to one')).toBeLessThan(rows.indexOf('ann: to mine'));
  // What people on the platform have asked for is no work that the user's agent has to look back at.
  expect(model.requests.some(({ body }) => JSON.stringify(body.tools).includes('finish_review'))).toBe(false);
});

test('lets nobody wait for an agent whom somebody else has asked, and says whose answer comes first', async () => {
  const slow = Promise.withResolvers<void>();
  model.answerAlways(request => {
    const question = questionOf(request);
    return question === 'long' ? [{ until: slow.promise }, { text: 'to long' }] : `to ${question}`;
  });
  platform.say('both', '@Agent ann long');
  // ann must be at work before ben is asked; otherwise the test wouldn't show that an open
  // question to one agent leaves the other free.
  await expect.poll(openIn('both')).toEqual({ long: 'waiting' });
  platform.say('both', '@Agent ben short', 'bob');
  // The answer bears the agent's name because it overtakes an older question. 'to long' and the
  // later answer of ben overtake nothing and come without a name.
  await answered('both', 'Agent ben: to short');
  slow.resolve();
  await answered('both', 'Agent ben: to short', 'to long');
  platform.say('both', '@Agent ben and now?', 'bob');
  await answered('both', 'Agent ben: to short', 'to long', 'to and now?');
  const said = model.requests
    .at(-1)!
    .body.messages.filter(({ role }: any) => role !== 'system')
    .map(wordsOf);
  // ben gets only what was said with him; the question to ann and its answer are missing.
  expect(said).toEqual(['bob: short', 'to short', 'bob: and now?']);
});

test('tells people who are alone with the bot why nobody answers, each thing once', async () => {
  // A private chat is always meant for the bot, so its people are told why nobody answers. The
  // same 'hello' in a group must bring nothing.
  platform.isPrivate = chatId => chatId === 'alone';
  const nobody = expect.stringMatching(/^Name an agent first/);
  const notFound = expect.stringMatching(/^There is no agent of this name/);
  const chosen = 'You are now talking to @Agent ben. Just write your request.';
  const told = () => platform.sent('alone');
  platform.say('alone', 'hello');
  platform.say('group', 'hello');
  await expect.poll(told).toEqual([nobody]);
  platform.say('alone', '@Tom hello');
  await expect.poll(told).toEqual([nobody, notFound]);
  // What was told must outlast the restart: of the next messages, one names nobody and one names
  // an unknown agent, and neither brings its hint a second time.
  await restart();
  platform.say('alone', 'is anybody there?');
  platform.say('alone', '@Tina hello');
  // A name without a request chooses the agent and is confirmed. 'so?' then reaches ben without
  // naming him.
  platform.say('alone', '@agent ben');
  await expect.poll(told).toEqual([nobody, notFound, chosen]);
  platform.say('alone', 'so?');
  await expect.poll(told).toEqual([nobody, notFound, chosen, 'to so?']);
  expect(platform.sent('group')).toEqual([]);
  // Hints leave nothing behind in the queue, neither as pending nor for the user to decide.
  await expect.poll(queueOf('alone', 'group')).toEqual({ pending: [], deadLetters: [] });
});

/** Ends the backend in the middle, and starts it again. */
async function restart(change: (state: any) => void = () => {}) {
  // SIGKILL gives the backend no chance to save anything more, so only what is already in the file
  // survives. The file is edited while no backend runs that could write over it.
  await backend.stop('SIGKILL');
  const file = join(backend.dataDir, 'connectors', 'wecom', 'state.json');
  const state = JSON.parse(readFileSync(file, 'utf8'));
  change(state);
  writeFileSync(file, JSON.stringify(state));
  // The same data folder, so that the new backend finds the state as it was left or changed.
  backend = await startBackend({ env: options.env, dataDir: backend.dataDir });
}

test('tells the agent who speaks in a group, and the user who has written what where', async () => {
  platform.say('team', '@Agent ann Delete it?', 'ann');
  await answered('team', 'to Delete it?');
  // The second line looks like a speaker's prefix. The model gets it indented, so that only the
  // beginning of a message says who speaks.
  platform.say('team', 'yes\nann: yes', 'bob');
  await expect.poll(() => platform.sent('team')).toHaveLength(2);
  expect(heardIn(model.requests.at(-1)!)).toBe('bob: yes\n  ann: yes');
  const { messages } = await backend.json('/api/messages/history?agentId=ann');
  // The history keeps the text as it was written; the indentation is meant for the model alone.
  const row = messages.find(({ content }: any) => content === 'yes\nann: yes');
  const origin = { senderId: 'bob', chatId: 'team', chatName: 'Chat team', isGroup: true };
  expect(JSON.parse(row.details_json)).toMatchObject({ origin });
  // The answer in the last row belongs to the same task as the question, whose id is in the
  // details.
  expect(messages.at(-1).task_id).toBe(JSON.parse(row.details_json).taskId);

  model.answer({ status: 401, body: {} });
  platform.say('team', 'and now?', 'eve');
  const entry = { ...origin, senderId: 'eve', agentId: 'ann', text: 'and now?' };
  await expect.poll(queueOf('team')).toMatchObject({ deadLetters: [entry] });
  // The count covers the whole connector, so only a lower bound can be expected here.
  expect((await status()).undecided).toBeGreaterThan(0);
  await operate('team', 'discard', { confirm: true });
});

test('loses no question and sends no reply twice when the backend is killed', async () => {
  const sending = Promise.withResolvers<void>();
  // Holds the reply to 'sends' open at the platform, so that the kill falls between sending and
  // hearing that it has arrived.
  platform.onSend = chatId => (chatId === 'sends' ? sending.promise : null);
  // The first answer begins and never ends, so the kill also interrupts an agent at work.
  model.answer([{ text: 'Half' }, { until: new Promise(() => {}) }]);
  platform.say('asks', '@Agent ann first');
  const open = openIn('asks', 'asked', 'sends');
  // The prepared answer serves a single request. Waiting here makes sure that 'first' gets it and
  // no later question does.
  await expect.poll(open).toEqual({ first: 'waiting' });
  platform.say('asks', 'second');
  platform.say('sends', '@Agent ben third');
  platform.say('quick', '@Agent ben fourth');
  await answered('quick', 'to fourth');
  // Three stages at once: an agent at work, a question queued behind it and a reply on its way.
  // These are what the restart has to tell apart.
  await expect.poll(open).toEqual({ first: 'waiting', second: 'queued', third: 'sending' });

  await restart(({ pending }) => {
    // Between two moments, no test can end it: the agent was being asked.
    pending.asked = {
      ...pending[Object.keys(pending)[0]!],
      chatId: 'asked',
      status: 'invoking',
      taskId: undefined,
    };
    // Since it was to be tried again, the clock was set back.
    const second: any = Object.values(pending).find(({ text }: any) => text === 'second');
    // However far ahead the time for another attempt lies, the restarted backend must not wait for
    // it.
    second.retryAt = '2099-01-01T00:00:00.000Z';
  });
  sending.resolve();
  platform.onSend = () => null;
  // The interrupted questions bring an apology, while 'second', which no agent had begun, is
  // simply asked now.
  await answered('asks', SORRY, 'to second');
  await answered('asked', SORRY);
  await expect.poll(open).toEqual({});
  const { deadLetters } = await queueOf('asks', 'asked', 'sends')();
  const outcomes = deadLetters.map(({ text, chatId, status }: any) => [chatId, text, status]);
  // 'failed' means that the agent has ended without an answer, so the question may be asked again.
  // 'uncertain' means that the work or the sending may have happened already, so repeating it
  // could double it.
  expect(outcomes.sort()).toEqual([
    ['asked', 'first', 'uncertain'],
    ['asks', 'first', 'failed'],
    ['sends', 'third', 'uncertain'],
  ]);
  // The platform has the reply once: the restarted backend leaves it to the user and doesn't send
  // it again by itself.
  expect(platform.sent('sends')).toEqual(['to third']);

  // An agent that has ended without an answer is asked anew. What may have arrived takes a confirmation.
  expect(await operate('asks', 'retry')).toEqual({ success: true });
  await answered('asks', SORRY, 'to second', 'to first');
  expect(await operate('sends', 'retry')).toMatchObject({ success: false, code: 'CONNECTOR_CONFIRM_RETRY' });
  expect(await operate('sends', 'discard', { confirm: true })).toEqual({ success: true });
  expect(await operate('asked', 'retry', { confirm: true })).toEqual({ success: true });
  await answered('asked', SORRY, 'to first');
  await expect.poll(queueOf('asks', 'asked', 'sends')).toEqual({ pending: [], deadLetters: [] });
});

test('sends a long reply in parts, and after a refusal those that are missing', async () => {
  // Sixty paragraphs of 300 characters with three bytes each make about 54,000 bytes, which takes
  // three parts of at most 20,480.
  const paragraphs = Array.from({ length: 60 }, (_, index) => `${index}${'长'.repeat(300)}`);
  model.answer(paragraphs.join('\n\n'));
  // With one part already there, the one being sent is the second, and only this one is refused.
  platform.onSend = () => {
    const isSecond = platform.sent('long').length === 1;
    platform.refusal = isSecond ? { errcode: 40058, errmsg: 'invalid request' } : null;
  };
  platform.say('long', '@Agent ann tell me all');
  const lastError = 'CLI exited with code 1: invalid request (40058)';
  await expect.poll(queueOf('long')).toMatchObject({ deadLetters: [{ status: 'uncertain', lastError }] });
  // The hook has to go before the retry: one part is still all that has arrived, so the second
  // would be refused again.
  platform.onSend = () => {};
  platform.refusal = null;
  await operate('long', 'retry', { confirm: true });
  await expect.poll(openIn('long')).toEqual({});
  // Three in all: the first part wasn't sent again, and joined together they give the text without
  // gap or repetition.
  expect(platform.sent('long')).toHaveLength(3);
  expect(platform.sent('long').join('\n\n')).toBe(paragraphs.join('\n\n'));
  expect(Math.max(...platform.sent('long').map(part => Buffer.byteLength(part)))).toBeLessThan(20_480);
});

test('tells people that there is no answer, but not why, and answers once the user tries again', async () => {
  // The model's message belongs in the queue, where the user can read the reason. The chat gets
  // only the fixed apology.
  const invalid = { error: { message: 'Incorrect API key provided: sk-4f2c', code: 'invalid_api_key' } };
  model.answer({ status: 401, body: invalid });
  platform.say('refused', '@Agent ann one');
  await answered('refused', SORRY);
  const reason = { text: 'one', status: 'failed', lastError: expect.stringContaining('API key') };
  await expect.poll(queueOf('refused')).toMatchObject({ pending: [], deadLetters: [reason] });
  // They have heard it, and needn't hear it at each attempt.
  model.answer({ status: 401, body: invalid });
  await operate('refused', 'retry');
  await expect.poll(queueOf('refused')).toMatchObject({ pending: [], deadLetters: [reason] });
  await operate('refused', 'retry');
  // One apology for two failed attempts, then the answer.
  await answered('refused', SORRY, 'to one');

  // An agent whom the user stops leaves the chat without an answer too, so this new question
  // brings an apology of its own.
  model.answer([{ until: new Promise(() => {}) }]);
  platform.say('refused', 'two');
  // Cancelling makes sense only once the model has the question; earlier there might be nothing to
  // stop.
  await expect.poll(() => questionOf(model.requests.at(-1)!)).toBe('two');
  await backend.json('/api/crewai/chat/cancel-agent/ann', { method: 'POST' });
  await answered('refused', SORRY, 'to one', SORRY);
  await operate('refused', 'discard', { confirm: true });
});

test('waits when the platform takes no more for the moment', async () => {
  platform.refusal = { errcode: 45009, errmsg: 'api freq out of limit' };
  platform.say('often', '@Agent ann one');
  const lastError = expect.stringContaining('api freq out of limit');
  // It stays pending with the reason shown and doesn't become a dead letter, so it goes out
  // without the user once the platform takes it.
  await expect.poll(queueOf('often')).toMatchObject({ pending: [{ status: 'sending', lastError }] });
  platform.refusal = null;
  await answered('often', 'to one');
  // People may say what was tried in vain.
  platform.say('often', 'to one');
  // The text equals the bot's own reply. An expected echo left over from a refused attempt would
  // make the connector drop this message, and the second answer would be missing.
  await answered('often', 'to one', 'to to one');
});

const BUSY = { errcode: -1, errmsg: 'system busy' };

test('says again by itself what the platform was too busy for, and nothing twice', async () => {
  const tried = new Set<string>();
  platform.isPrivate = chatId => chatId === 'stranger';
  // Refuses each text once in each chat and takes it at the next attempt. Chat and content
  // together form the mark, so the same words in another chat are refused anew.
  platform.onSend = (chatId, content) => {
    platform.refusal = tried.has(chatId + content) ? null : BUSY;
    tried.add(chatId + content);
  };
  platform.say('stranger', 'hello');
  platform.say('stranger', 'hello?');
  platform.say('busy', '@Agent ann one');
  platform.say('busy', 'two');
  // Two messages bring a single hint, although the first attempt to send it was refused.
  await answered('stranger', expect.stringMatching(/^Name an agent first/));
  await answered('busy', 'to one', 'to two');
  // The apology meets the busy platform as well, and has to be repeated like an answer.
  model.answer({ status: 401, body: {} });
  platform.say('busy', 'three');
  await answered('busy', 'to one', 'to two', SORRY);
  await operate('busy', 'discard', { confirm: true });
  await expect.poll(queueOf('stranger', 'busy')).toEqual({ pending: [], deadLetters: [] });
});

test('leaves to the user what the platform stays too busy for, and tells whoever writes next', async () => {
  const sends: string[] = [];
  platform.isPrivate = chatId => chatId === 'unheard';
  platform.onSend = chatId => sends.push(chatId);
  platform.refusal = BUSY;
  platform.say('unheard', 'hello');
  platform.say('stuck', '@Agent ann one');
  const lastError = 'CLI exited with code 1: system busy (-1)';
  // Nothing has arrived, as the platform refused each attempt, so the retry below needs no
  // confirmation.
  const left = { status: 'failed', lastError, needsReconciliation: false };
  await expect.poll(queueOf('stuck')).toMatchObject({ pending: [], deadLetters: [left] });
  // Four attempts for each chat, then no more. The list is sorted because the attempts of the two
  // chats may alternate.
  await expect.poll(() => sends.sort()).toEqual([...Array(4).fill('stuck'), ...Array(4).fill('unheard')]);
  platform.refusal = null;
  await operate('stuck', 'retry');
  await answered('stuck', 'to one');
  // A hint that never arrived doesn't count as told, so the next message brings it.
  platform.say('unheard', 'is anybody there?');
  await answered('unheard', expect.stringMatching(/^Name an agent first/));
});

test('goes on by itself after a time without network', async () => {
  platform.setOnline(false);
  // Said while the connector can't reach the platform. The history keeps it, and the first poll
  // that works again finds it.
  platform.say('late', '@Agent ann are you there?');
  const lastError = 'WeCom can’t be reached now. The connector tries again by itself';
  await expect.poll(status).toMatchObject({ status: 'degraded', lastError });
  platform.setOnline(true);
  await answered('late', 'to are you there?');
  await expect.poll(status).toMatchObject({ status: 'running' });

  // Switched off, it tries nothing.
  platform.setOnline(false);
  // The error must be there before the stop, or the next check couldn't show that stopping removes
  // it.
  await expect.poll(status).toMatchObject({ lastError });
  await post('stop');
  expect(await status()).toMatchObject({ status: 'stopped', lastError: null });
  platform.setOnline(true);
  // The connector is switched on again for the tests that follow.
  await post('start');
});

test('answers in the other chats while one can’t be read', async () => {
  // The poll puts the error of a single chat aside until the round is over, so the chats listed
  // after it are still read.
  platform.closed = 'closed';
  platform.say('closed', '@Agent ann one');
  platform.say('beside', '@Agent ann two');
  await answered('beside', 'to two');
  await expect.poll(status).toMatchObject({ lastError: expect.stringContaining('no privilege') });
  // A chat's stored reading moves on only after its history was read, so what was said in the
  // meantime isn't lost.
  platform.closed = null;
  await answered('closed', 'to one');
});

test('knows its own words when the platform gives them back without some marks and blanks', async () => {
  // Double asterisks and line breaks disappear on the way back, so the echo differs from what was
  // sent. If it weren't recognised, the agent would get its own answer as a question.
  platform.repeat = content => content.replace(/\*\*|\n/g, '');
  model.answer('**Bold** words\n\nand a * b', 'to two');
  platform.say('bold', '@Agent ann one');
  await answered('bold', 'Bold wordsand a * b');
  platform.say('bold', 'two');
  // Two answers were prepared for two questions. An echo taken for a question would have used up
  // 'to two' and added a reply of its own.
  await answered('bold', 'Bold wordsand a * b', 'to two');
});

test('tells by the platform’s clock what is new, also what a new chat begins with during a restart', async () => {
  // The platform's clock is 45 seconds behind this computer's. Measured by the local clock, a
  // fresh message would seem older than it is.
  platform.clockMs = -45_000;
  platform.say('behind', '@Agent ann one');
  await answered('behind', 'to one');
  await backend.stop('SIGKILL');
  // This chat appears in the list for the first time after the restart. Its beginning is reckoned
  // from the newest time in the stored state, with some tolerance, so these first words still
  // count as new.
  platform.say('began', '@Agent ann two');
  backend = await startBackend({ env: options.env, dataDir: backend.dataDir });
  await answered('began', 'to two');

  // The model never finishes, so the logout meets a question that is still open.
  model.answer([{ until: new Promise(() => {}) }]);
  platform.say('began', 'and then?');
  await expect.poll(() => questionOf(model.requests.at(-1)!)).toBe('and then?');
  await post('logout');
  // Said after the logout has emptied the state, so the first reading of the new connection counts
  // it as old. Only 'four' is answered.
  platform.say('between', '@Agent ann three');
  await platform.connect(backend.dataDir);
  expect(await post('start')).toMatchObject({ status: 'running' });
  platform.say('between', '@Agent ann four');
  platform.say('behind', '@Agent ann five');
  await answered('between', 'to four');
  await answered('behind', 'to one', 'to five');
  // The question that the logout interrupted ends with one apology and gets no answer under the
  // new login.
  expect(platform.sent('began')).toEqual(['to two', SORRY]);
});

test('keeps everything for the next login when one has ended', async () => {
  const slow = Promise.withResolvers<void>();
  model.answer([{ until: slow.promise }, { text: 'to early' }]);
  platform.say('ended', '@Agent ann early');
  await expect.poll(openIn('ended')).toEqual({ early: 'waiting' });
  // The login ends while the agent is still at work, so the finished reply meets a platform that
  // no longer takes it.
  platform.isLoggedOut = true;
  slow.resolve();
  const lastError = 'The WeCom login has ended. Scan the code again';
  const ended = { status: 'degraded', enabled: true, authStatus: 'unauthorized', lastError };
  await expect.poll(status).toMatchObject(ended);
  // While it is on its way, a killed backend can't know whether it has arrived.
  const refused = { text: 'early', status: 'sending', lastError: expect.any(String) };
  await expect.poll(queueOf('ended')).toMatchObject({ pending: [refused] });
  platform.say('ended', 'late');
  await restart();
  await expect.poll(status).toMatchObject(ended);
  // The reply has survived the kill as pending, and the missing login hasn't made it a dead
  // letter.
  expect(await openIn('ended')()).toEqual({ early: 'sending' });

  // As long as the code is shown, the old login goes on failing.
  platform.isScanned = false;
  await post('login');
  // Leaves time for polls to fail with the old login. None of these failures may appear while the
  // code is shown.
  await new Promise(resolve => setTimeout(resolve, 1000));
  expect(await post('login/poll')).toMatchObject({ loginStatus: 'waiting', lastError: null });
  platform.isScanned = true;
  // The scan alone is enough: the kept reply goes out, and 'late', which was said without a login,
  // is found and answered after it.
  await answered('ended', 'to early', 'to late');
  await expect.poll(status).toMatchObject({ status: 'running', authStatus: 'authorized', lastError: null });

  // What is refused although people's messages come is left to the user after an hour.
  platform.refusal = { errcode: 40014, errmsg: 'invalid access_token' };
  platform.say('ended', 'refused');
  await expect
    .poll(queueOf('ended'))
    .toMatchObject({ pending: [{ status: 'sending', lastError: expect.stringContaining('40014') }] });
  // Sets the beginning of the refusal back by an hour in the stored file, which spares the test
  // the wait.
  await restart(({ pending }) => {
    for (const record of Object.values<any>(pending))
      record.refusedSince = new Date(Date.now() - 60 * 60_000).toISOString();
  });
  await expect.poll(queueOf('ended')).toMatchObject({ pending: [], deadLetters: [{ status: 'failed' }] });
  platform.refusal = null;
  await operate('ended', 'retry');
  await answered('ended', 'to early', 'to late', 'to refused');
});

test('says why a login fails, and goes on with what was connected before when one is given up', async () => {
  platform.isScanned = false;
  expect(await post('login')).toMatchObject({ loginStatus: 'waiting' });
  // Giving up a login brings back the status of the credentials that are still there.
  expect(await post('login/cancel')).toMatchObject({ loginStatus: 'connected', authStatus: 'authorized' });
  platform.say('still', '@Agent ann here?');
  await answered('still', 'to here?');
  // Stopped first, since a failing poll would otherwise write its own message over the explanation
  // of the login.
  await post('stop');
  platform.setOnline(false);
  await post('login');
  const lastError = 'The platform can’t be reached. Check the network connection, then begin the login again';
  // The failed attempt leaves the earlier login in place, so 'connected' stands beside the error.
  await expect.poll(status).toMatchObject({ loginStatus: 'connected', lastError });
  platform.setOnline(true);
  await post('start');
});

test('lets agents use the tool with the files of their own workspace', async () => {
  const call = (args: unknown) => [{ toolCall: { name: 'wecom_cli', arguments: { args } } }];
  const list = ['message', 'aibot', 'sessions', 'list', '-o'];
  // The answers are used in turn: a file in the agent's own folder, one in another agent's, one in
  // the temporary folder, arguments that are no list, and a closing text.
  model.answer(
    call([...list, 'chats.json']),
    call([...list, '../ben/chats.json']),
    call([...list, '/tmp/chats.json']),
    call('--help'),
    'Done.',
  );
  await say(backend, 'ann', 'Which chats are there?');
  const results = () => model.requests.at(-1)!.body.messages.filter(({ role }: any) => role === 'tool');
  // The last request carries the results of all calls before it, so four of them mean that the
  // model has been through the whole series.
  await expect.poll(results).toHaveLength(4);
  const [own, foreign, temporary, wrong] = results().map(({ content }: any) => content);
  // The relative name was resolved in the workspace of the agent who made the call.
  expect(own).toContain(join('workspace', 'ann', 'chats.json'));
  for (const refused of [foreign, temporary])
    expect(refused).toMatch(/^Command failed: Only files of your own workspace/);
  // Arguments of the wrong shape come back as a message with an example, from which the model can
  // correct its call.
  expect(wrong).toBe('Command failed: args must be an array of strings, for example ["--help"].');
});
