/*
 * Tests chats from the outside: messages go to a real backend over its routes, a scripted model
 * server answers, and live events, stored messages and the requests the model got are compared.
 * All tests share the backend, the model and the log of events, so they tell their turns apart by
 * taskId and their requests by the text of the message. Most agents belong to a single test, as
 * what an agent remembers would otherwise show up in the conversations compared.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend, waitUntil } from '../../../testing/backend.ts';
import { answerReview, say, withModel } from '../../../testing/chat.ts';
import type { LiveEvents } from '../../../testing/liveEvents.ts';
import {
  type ModelAnswer,
  type ModelRequest,
  type ModelServer,
  startModelServer,
  wordsOf,
} from '../../../testing/modelServer.ts';

const AGENTS = ['ann', 'ben', 'cid', 'dan', 'eve', 'fay', 'gus', 'hal', 'ida', 'jan', 'kim', 'lea', 'mia'];

let model: ModelServer;
let backend: TestBackend;
let events: LiveEvents;
/** What the model answers to the newest message of the user; each test has messages of its own. */
const script = new Map<string, ModelAnswer | ((request: ModelRequest) => ModelAnswer)>();

beforeAll(async () => {
  model = await startModelServer();
  // A message without a script gets "Answer to" and its own text. A request that answerReview
  // recognises gets that answer instead, whatever the script holds.
  model.answerAlways(request => {
    const answer = script.get(question(request)) ?? `Answer to ${question(request)}`;
    return answerReview(request) ?? (typeof answer === 'function' ? answer(request) : answer);
  });
  backend = await startBackend(withModel(model, { agents: AGENTS }));
  events = await backend.events();
});
// Either may be undefined if the start has failed, and the other must still be closed.
afterAll(async () => {
  await backend?.[Symbol.asyncDispose]();
  await model?.close();
});

/** The conversation that a request shows to the model, without the system prompt. */
const conversation = (request: ModelRequest) =>
  request.body.messages.slice(1).map((message: any) => `${message.role}: ${wordsOf(message)}`);
/**
 * After a tool call the newest message is the result of the tool, so the search goes back to the
 * user's. Both rounds of a turn thus find the same script.
 */
const question = (request: ModelRequest): string =>
  wordsOf(request.body.messages.findLast((message: any) => message.role === 'user'));
/**
 * Gives the first round if a turn had several. It is undefined if the model was never asked, which
 * one test relies on.
 */
const requestFor = (text: string) => model.requests.find(request => question(request) === text)!;

/**
 * A turn ends with one of these three; idle is a status of its own that follows.
 */
const isEnd = ({ type }: any) => ['complete', 'error', 'cancelled'].includes(type);
const ended = (taskId: string) =>
  events.next('agent_progress', data => data.taskId === taskId && isEnd(data));
/**
 * Waiting for idle rather than for the end makes sure that the agent has finished the turn before
 * the next message is sent.
 */
const idle = (taskId: string) =>
  events.next('agent_progress', data => data.taskId === taskId && data.data.status === 'idle');
const history = async (agentId: string) =>
  (await backend.json(`/api/messages/history?agentId=CrewAI:${agentId}`)).messages;
const stored = async (taskId: string) => {
  // The end of a turn is no proof that its reply is stored yet, so the route is asked until it has
  // one.
  await waitUntil(async () => (await backend.json(`/api/messages/by-task/${taskId}`)).message);
  return (await backend.json(`/api/messages/by-task/${taskId}`)).message;
};
/** Begins an answer and goes on until it is interrupted. */
const endless = (text: string): ModelAnswer => [{ text }, { wait: 15_000 }, { text: 'never' }];

test('streams a reply, keeps it, and remembers the conversation', async () => {
  // The pause between the two pieces gives the backend time to show the unfinished text.
  script.set('Hello Ann', [{ reasoning: 'A greeting.' }, { text: 'Hel' }, { wait: 80 }, { text: 'lo!' }]);
  const { taskId, ...acceptance } = await say(backend, 'ann', 'Hello Ann', {
    chatSessionId: 'p2p-CrewAI:ann',
  });
  expect(acceptance).toMatchObject({ success: true, status: 'processing', deliveryMode: 'inter' });
  expect(taskId).toMatch(/^nr-\d{13}-[0-9a-z]{6}$/);
  await idle(taskId);

  const own = events.of('agent_progress').filter(data => data.taskId === taskId);
  // A delta carries the whole text so far, not just what is new, so the last one is the full
  // reply.
  const snapshots = own.filter(data => data.type === 'delta').map(data => data.data.text);
  expect(snapshots.at(-1)).toBe('Hello!');
  // How many deltas there are depends on timing, so each is only required to be a beginning of the
  // reply.
  expect(snapshots.every(text => 'Hello!'.startsWith(text))).toBe(true);
  const segments = [
    { type: 'reasoning', text: 'A greeting.', stale: false },
    { type: 'text', text: 'Hello!', stale: false },
  ];
  // These kinds come in numbers that vary with timing. Of the rest, the exact count and order are
  // checked below.
  const reported = own.filter(data => !['delta', 'thinking_delta', 'segments'].includes(data.type));
  expect(reported).toMatchObject([
    { type: 'agent_status', data: { status: 'busy' } },
    {
      type: 'complete',
      agentId: 'ann',
      data: { response: 'Hello!', thinking: 'A greeting.', turnReason: 'stop', llmCalls: 1, segments },
    },
    { type: 'agent_status', data: { status: 'idle' } },
  ]);

  const reply = await stored(taskId);
  expect(reply).toMatchObject({ type: 'chat', from_agent: 'ann', to_agent: 'dashboard', content: 'Hello!' });
  // What is stored must equal what was shown live, so that a reloaded page looks the same.
  expect(JSON.parse(reply.segments_json)).toEqual(segments);
  expect(await history('ann')).toMatchObject([{ id: acceptance.messageId, content: 'Hello Ann' }, reply]);

  await idle((await say(backend, 'ann', 'And now?')).taskId);
  // The reasoning isn't shown to the model again, only the reply.
  expect(conversation(requestFor('And now?'))).toEqual([
    'user: Hello Ann',
    'assistant: Hello!',
    'user: And now?',
  ]);
});

test('keeps what the page shows of messages: where replies belong, why they end, what still waits', async () => {
  const details = async () =>
    (await history('lea')).map(({ content, details_json }: any) => [content, JSON.parse(details_json)]);
  script.set('Tell a tale', endless('Half'));
  script.set('Tell another', endless('Another half'));
  script.set('And a third', [{ wait: 15_000 }]);
  const first = await say(backend, 'lea', 'Tell a tale');
  // The next message is sent only once some text is there; otherwise the interrupted turn might
  // have no half reply to keep.
  await events.next('agent_progress', data => data.taskId === first.taskId && data.type === 'delta');
  const second = await say(backend, 'lea', 'Tell another');
  await events.next('agent_progress', data => data.taskId === second.taskId && data.type === 'delta');
  // The text shown differs from the content sent, so a mix-up of the two would be noticed.
  const shown = { text: 'III', attachments: [{ path: '/a.txt', name: 'My file', isImage: false }] };
  // Without preempt this one lines up behind the second, where it can be seen waiting.
  const third = await say(backend, 'lea', 'And a third', { preempt: false, shown });
  const waiting = { ...shown, taskId: third.taskId, state: 'waiting' };
  expect((await details()).at(-1)).toEqual(['And a third', waiting]);

  // Ends the running second turn and the waiting third one together.
  await backend.request('/api/crewai/chat/cancel-agent/lea', { method: 'POST' });
  await ended(third.taskId);
  await stored(second.taskId);
  const startedAt = expect.stringMatching(/^\d{4}-.*Z$/);
  // Replies stand where they were stored, not below their question: the first half reply follows
  // the message that interrupted it, and the last one follows the third message.
  expect(await details()).toEqual([
    ['Tell a tale', { taskId: first.taskId }],
    ['Tell another', { taskId: second.taskId }],
    ['Half', { startedAt, end: 'interrupted' }],
    ['And a third', { ...waiting, state: 'dropped' }],
    ['Another half', { startedAt, end: 'cancelled' }],
  ]);
});

test('calls a tool and answers with what it found', async () => {
  // This puts the code into the conversation, so that the tool has something to find.
  await idle((await say(backend, 'hal', 'The code is 4711')).taskId);
  // The script is asked once per round: it calls the tool first, and answers when the newest
  // message is the result of that tool.
  script.set('What was the code?', ({ body }) =>
    body.messages.at(-1).role === 'tool'
      ? 'It is 4711.'
      : [{ text: 'Looking.' }, { toolCall: { name: 'search_conversation', arguments: { query: 'code' } } }],
  );
  const { taskId } = await say(backend, 'hal', 'What was the code?');
  const { data } = await ended(taskId);
  // The texts before and after the tool call make one response, with an empty line between them.
  expect(data.response).toBe('Looking.\n\nIt is 4711.');
  expect(data.steps).toMatchObject([{ kind: 'tool', name: 'search_conversation', ok: true }]);
  expect(data.steps[0].result).toContain('4711');
  expect(data.segments).toMatchObject([
    { type: 'text', text: 'Looking.' },
    { type: 'tool', name: 'search_conversation', params: { query: 'code' }, ok: true, pending: false },
    { type: 'text', text: 'It is 4711.' },
  ]);
  // Only events that name a tool are kept, which leaves its start and its finish.
  const tools = events.of('agent_progress').filter(event => event.taskId === taskId && event.data.tool);
  expect(tools.map(({ type }) => type)).toEqual(['tool_started', 'tool_finished']);
});

test('interrupts the running turn, and shows the model each message once', async () => {
  script.set('Count to a million', endless('One, two'));
  const first = await say(backend, 'ben', 'Count to a million');
  // The first turn must have said something by now, as its partial answer is checked below.
  await events.next('agent_progress', data => data.taskId === first.taskId && data.type === 'delta');
  const second = await say(backend, 'ben', 'Stop, count to three');

  // An interrupted turn keeps what it had said, in the event as well as in the store.
  expect((await ended(first.taskId)).data).toMatchObject({
    message: 'Task cancelled by user',
    response: 'One, two',
    segments: [{ type: 'text', text: 'One, two' }],
  });
  expect(await ended(second.taskId)).toMatchObject({ type: 'complete' });
  // The half answer stands between the two messages, and neither message is repeated.
  expect(conversation(requestFor('Stop, count to three'))).toEqual([
    'user: Count to a million',
    'assistant: One, two',
    'user: Stop, count to three',
  ]);
  expect((await stored(first.taskId)).content).toBe('One, two');
});

test('lets a message wait for the turn before it', async () => {
  const bothSent = Promise.withResolvers<void>();
  // The first answer is held back until both messages are sent; otherwise it could be over before
  // anything has to wait.
  script.set('First', [{ until: bothSent.promise }, { text: 'First done' }]);
  const first = await say(backend, 'cid', 'First');
  const second = await say(backend, 'cid', 'Second', { preempt: false });
  bothSent.resolve();
  expect(await ended(first.taskId)).toMatchObject({ type: 'complete', data: { response: 'First done' } });
  await ended(second.taskId);
  // The second message was already there when this turn ran, yet the model must not have seen it.
  expect(conversation(requestFor('First'))).toEqual(['user: First']);
  expect(conversation(requestFor('Second'))).toEqual([
    'user: First',
    'assistant: First done',
    'user: Second',
  ]);
  // The place in the log of events stands for the time at which something happened.
  const order = (taskId: string, test: (data: any) => boolean) =>
    events.of('agent_progress').findIndex(data => data.taskId === taskId && test(data));
  // The second turn may begin only when the first one is idle, not merely when its text is
  // complete.
  expect(order(second.taskId, data => data.data.status === 'busy')).toBeGreaterThan(
    order(first.taskId, data => data.data.status === 'idle'),
  );
});

test('cancels a running and a waiting turn', async () => {
  script.set('Work', endless('Working'));
  const running = await say(backend, 'dan', 'Work');
  const waiting = await say(backend, 'dan', 'Not now', { preempt: false });
  // The running turn must have begun to speak, since its partial answer is expected in the
  // conversation at the end.
  await events.next('agent_progress', data => data.taskId === running.taskId && data.type === 'delta');
  const { agents } = await backend.json('/api/agents');
  expect(agents.find((agent: any) => agent.id === 'CrewAI:dan').status).toBe('busy');

  expect(await backend.json(`/api/crewai/chat/cancel/${waiting.taskId}`, { method: 'POST' })).toEqual({
    success: true,
  });
  // The count is 2 even though the waiting turn has been cancelled just before.
  const all = await backend.json('/api/crewai/chat/cancel-agent/CrewAI:dan', { method: 'POST' });
  expect(all).toEqual({ success: true, cancelled: 2 });

  // A turn that never began has no response, so its end carries the message alone.
  expect((await ended(waiting.taskId)).data).toEqual({ message: 'Task cancelled by user' });
  // That single event is the end: the turn must not report busy or idle.
  expect(events.of('agent_progress').filter(data => data.taskId === waiting.taskId)).toHaveLength(1);
  expect((await backend.json(`/api/messages/by-task/${waiting.taskId}`)).message).toBeNull();
  expect(requestFor('Not now')).toBeUndefined();

  // A turn that is over can't be cancelled again, which is told by the body of the answer.
  const again = await backend.json(`/api/crewai/chat/cancel/${running.taskId}`, { method: 'POST' });
  expect(again).toEqual({ success: false, error: 'Task not found' });
  await idle((await say(backend, 'dan', 'Afterwards')).taskId);
  // The message whose turn was cancelled is still remembered, though the model was never asked
  // about it alone.
  expect(conversation(requestFor('Afterwards'))).toEqual([
    'user: Work',
    'assistant: Working',
    'user: Not now',
    'user: Afterwards',
  ]);
});

test('cancels a turn that waits for its tools, and remembers what was asked', async () => {
  // This process runs but answers nothing, so a turn that needs its tools stays stuck before the
  // model is asked.
  const silent = {
    name: 'silent',
    transport: 'stdio',
    command: process.execPath,
    args: ['-e', 'setInterval(() => {}, 1e3)'],
  };
  const { server } = await backend.json('/api/crewai/mcp/servers', {
    body: { ...silent, allowedAgents: ['kim'] },
  });
  const { taskId } = await say(backend, 'kim', 'My cat is called Tom');
  // Busy shows that the turn has begun, so the cancellation meets a running turn and not a waiting
  // one.
  await events.next('agent_status', data => data.agentId === 'kim' && data.status === 'busy');
  const cancelledAt = Date.now();
  await backend.json(`/api/crewai/chat/cancel/${taskId}`, { method: 'POST' });
  expect((await ended(taskId)).type).toBe('cancelled');
  // The silent server alone would be given up after ten seconds.
  expect(Date.now() - cancelledAt).toBeLessThan(8000);

  // With the server gone, the next turn isn't held up by it.
  await backend.request(`/api/crewai/mcp/servers/${server.id}`, { method: 'DELETE' });
  await ended((await say(backend, 'kim', 'What is it called?')).taskId);
  // The model saw the first message in no request of its own, and still learns of it here.
  expect(conversation(requestFor('What is it called?'))).toEqual([
    'user: My cat is called Tom',
    'user: What is it called?',
  ]);
});

// Each case is a shape of failure: JSON that holds further JSON as text, a web page, an empty
// body, and an error sent with status 200. The explanation comes first, followed by the words of
// the service if there are usable ones.
test.each<[string, ModelAnswer, RegExp]>([
  [
    'a wrong key',
    { status: 401, body: { error: { message: '{"error":"Incorrect API key provided"}' } } },
    /^The API key is invalid or expired \(401\).*Incorrect API key provided/,
  ],
  [
    'a web page',
    { status: 403, body: '<!doctype html><h1>Not in your country</h1>' },
    /^The model service denied access/,
  ],
  ['no word', { status: 402, body: '' }, /^The model account has insufficient balance/],
  [
    'an error in the place of an answer',
    { status: 200, body: { error: { message: 'No such model', code: 404 } } },
    /^The model does not exist.*No such model/,
  ],
])('explains a model service that answers with %s, and is free again', async (what, answer, explanation) => {
  // The name of the case is also the message, which gives each case a script of its own.
  script.set(what, answer);
  const { taskId } = await say(backend, 'eve', what);
  const { type, data } = await ended(taskId);
  expect(type).toBe('error');
  expect(data.message).toMatch(explanation);
  // The explanation stands in for the reply, and is stored as such below.
  expect(data.response).toBe(data.message);
  await idle(taskId);
  expect((await stored(taskId)).content).toBe(data.message);
});

test('lets two agents work at once, and keeps their talk apart', async () => {
  // Resolves only when the model has been asked by both agents. As neither answer can finish
  // before that, agents that worked one after the other would get stuck here.
  const bothAsked = waitUntil(() => requestFor('For Fay') && requestFor('For Gus'));
  const slow = (text: string): ModelAnswer => [{ text }, { until: bothAsked }, { text: '.' }];
  script.set('For Fay', slow('Fay here'));
  script.set('For Gus', slow('Gus here'));
  const [fay, gus] = await Promise.all([say(backend, 'fay', 'For Fay'), say(backend, 'gus', 'For Gus')]);
  await Promise.all([idle(fay.taskId), idle(gus.taskId)]);
  const changes = events.of('agent_status').filter(({ agentId }) => ['fay', 'gus'].includes(agentId));
  // Both are busy before either is idle, which shows that the turns overlap. The agents are left
  // out, as their order is open.
  expect(changes.map(({ status }) => status)).toEqual(['busy', 'busy', 'idle', 'idle']);
  expect((await stored(fay.taskId)).content).toBe('Fay here.');
  expect(await history('gus')).toMatchObject([{ content: 'For Gus' }, { content: 'Gus here.' }]);
});

test('summarises a chat on request, but not while the agent works', async () => {
  await idle((await say(backend, 'ida', 'We sell tents')).taskId);
  const isRefused = Promise.withResolvers<void>();
  // The turn stays unfinished until the refusal has arrived, so the agent is surely at work when
  // the summary is asked for.
  script.set('Think', [{ until: isRefused.promise }, { text: 'Thought' }]);
  const { taskId } = await say(backend, 'ida', 'Think');
  const compact = (body: object) =>
    backend.request('/api/crewai/compact', { body: { agentId: 'CrewAI:ida', ...body } });
  const refused = await compact({});
  expect(refused.status).toBe(409);
  expect((await refused.json()) as any).toMatchObject({
    success: false,
    message: expect.stringContaining('still working'),
  });

  isRefused.resolve();
  await idle(taskId);
  model.answer('The user sells tents.');
  // Not awaited yet: the next message is sent while the summary may still be under way, and its
  // turn must begin from the summarised chat.
  const summary = compact({});
  const { taskId: next } = await say(backend, 'ida', 'What do we sell?');
  expect(await (await summary).json()).toEqual({
    success: true,
    summary: expect.stringContaining('The user sells tents.'),
  });
  await ended(next);
  // What the agent has said last stays as it was.
  const lines = conversation(requestFor('What do we sell?'));
  // Only the end is compared, since what stands before it is the summary.
  expect(lines.slice(-2)).toEqual(['assistant: Thought', 'user: What do we sell?']);
});

test('begins each request with the one before, so that no model reads anything twice', async () => {
  // The tool call makes two requests of this turn. With one for each of the other two messages,
  // four are expected.
  script.set('Look around', ({ body }) =>
    body.messages.at(-1).role === 'tool' ? 'Done.' : [{ toolCall: { name: 'list_skills', arguments: {} } }],
  );
  const words = ['Look around', 'Found it, Mia?', 'Thanks, Mia'];
  for (const text of words) {
    await idle((await say(backend, 'mia', text)).taskId);
    // A step of a job runs between the messages of the chat, and must not disturb what the chat
    // sends to the model.
    const step = await backend.json('/api/crewai/chat', {
      body: { agentId: 'mia', content: 'Step', jobId: 'j' },
    });
    await idle(step.taskId);
  }
  // The requests of the steps end with another question and are left out here.
  const requests = model.requests
    .map(({ body }) => body)
    .filter(body => words.includes(question({ body } as ModelRequest)));
  expect(requests).toHaveLength(4);
  // Each request is compared with the one after it; the last has none.
  for (const [index, { messages, tools }] of requests.slice(0, -1).entries()) {
    const next = requests[index + 1];
    expect(next.messages.slice(0, messages.length)).toEqual(messages);
    // Compared as text because the order of keys counts too, which toEqual would overlook.
    expect(JSON.stringify(next.tools)).toBe(JSON.stringify(tools));
  }
});

test('gives up a summary that nobody waits for any more', async () => {
  await idle((await say(backend, 'kim', 'We sell boats')).taskId);
  const asked = Promise.withResolvers<ModelRequest>();
  // The model gives no answer until its connection is closed, so the summary can't finish by
  // itself.
  model.answer(request => {
    asked.resolve(request);
    return [{ until: request.closed }];
  });
  const page = new AbortController();
  const options = { method: 'POST', headers: { 'Content-Type': 'application/json' }, signal: page.signal };
  // A plain fetch, as the page must be able to abort it.
  const summary = fetch(`${backend.url}/api/crewai/compact`, { ...options, body: '{"agentId":"kim"}' });
  const request = await asked.promise;
  page.abort();
  await expect(summary).rejects.toThrow();
  // This is the point of the test: when the page leaves, the backend must also drop its request to
  // the model.
  await request.closed;

  const before = model.requests.length;
  await idle((await say(backend, 'kim', 'What do we sell?')).taskId);
  // Exactly one request more means that the summary isn't tried again before the next turn.
  expect(model.requests).toHaveLength(before + 1);
  // The original message is still there, so the abandoned summary has replaced nothing.
  expect(conversation(model.requests.at(-1)!)).toContain('user: We sell boats');
});

test('leaves messages that wait out of the history that an agent starts from', async () => {
  // The agent's first chat takes over what the history holds, while another message is already waiting.
  await backend.json('/api/messages', { body: { from: 'dashboard', to: 'jan', content: 'Long ago' } });
  // Holds the job until both messages are in the line, so that Two is already stored when the turn
  // of One begins.
  const bothSent = Promise.withResolvers<void>();
  script.set('Busy work', [{ until: bothSent.promise }, { text: 'ok' }]);
  // A job occupies the agent without being its first chat, which is still to come.
  const work = { agentId: 'jan', content: 'Busy work', jobId: 'j1' };
  await backend.json('/api/crewai/chat', { body: work });
  const first = await say(backend, 'jan', 'One', { preempt: false });
  const second = await say(backend, 'jan', 'Two', { preempt: false });
  bothSent.resolve();
  await Promise.all([ended(first.taskId), ended(second.taskId)]);
  // The whole messages are searched, the system prompt included, as history could have entered
  // anywhere.
  expect(JSON.stringify(requestFor('One').body.messages)).not.toContain('Two');
  const mentions = conversation(requestFor('Two')).filter((line: string) => line.includes('Two'));
  // Once and not twice: the message must not come both from the history and as the new question.
  expect(mentions).toEqual(['user: Two']);
});
