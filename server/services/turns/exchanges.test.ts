/*
 * Lets two agents write to each other with the `send_agent_message` tool, and checks what the
 * model is shown when such a message arrives, and that an endless exchange is stopped. One model
 * server speaks for both agents: `answerAlways` chooses by the last words of a request, while
 * `answer` sets answers for the next requests. The tests share a backend and so the agents'
 * conversations, which is why they wait for idle agents before they go on.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startBackend, type TestBackend, waitUntil } from '../../../testing/backend.ts';
import { answerReview, say, withModel } from '../../../testing/chat.ts';
import type { LiveEvents } from '../../../testing/liveEvents.ts';
import {
  type ModelRequest,
  type ModelServer,
  type ModelStep,
  startModelServer,
  wordsOf,
} from '../../../testing/modelServer.ts';

let model: ModelServer;
let backend: TestBackend;
let events: LiveEvents;
beforeAll(async () => {
  model = await startModelServer();
  backend = await startBackend(withModel(model, { agents: ['ann', 'bob'] }));
  events = await backend.events();
});
afterAll(async () => {
  await backend?.[Symbol.asyncDispose]();
  await model?.close();
});
// Without this, a search through the requests could find one of an earlier test.
beforeEach(() => void model.requests.splice(0));

const writeTo = (agent_id: string, content: string): ModelStep[] => [
  { toolCall: { name: 'send_agent_message', arguments: { agent_id, content } } },
];
/**
 * Both agents ask the same server; the first message of a request names the agent's file and tells
 * them apart.
 */
const isFor = (agentId: string, { body }: ModelRequest) =>
  body.messages[0].content.includes(`agents/${agentId}.md`);
const lastWords = ({ body }: ModelRequest): string => wordsOf(body.messages.at(-1));
/**
 * The first message is left out. One without words, such as a bare tool call, becomes "assistant:
 * ", and the comparisons below count on that.
 */
const textOf = ({ body }: ModelRequest) =>
  body.messages.slice(1).map((message: any) => `${message.role}: ${wordsOf(message) ?? ''}`);
const areIdle = () =>
  waitUntil(async () => {
    const { agents } = await backend.json('/api/agents');
    return agents.every(({ status }: any) => status === 'idle');
  });

test('an answer of another agent meets the wish for which it was asked, and what came of it since', async () => {
  const wish = 'Ask Bob what the lamp costs; under 20 euros, order it';
  const isAnnIdle = events.next('agent_status', data => data.agentId === 'ann' && data.status === 'idle');
  model.answerAlways(request => {
    const words = lastWords(request);
    if (words === wish) return writeTo('bob', 'What does the lamp cost?');
    // Otherwise it could still join the turn in which it was asked.
    if (words.includes('does the lamp cost')) return [{ until: isAnnIdle }, ...writeTo('ann', '12 euros')];
    if (words.endsWith('red for 11?')) return 'Too late.';
    if (words.endsWith('12 euros')) return 'Ordered.';
    return answerReview(request) ?? 'I have.';
  });
  await say(backend, 'ann', wish);
  await waitUntil(() => model.requests.some(request => lastWords(request).endsWith('12 euros')));
  await areIdle();
  const answered = model.requests.find(
    request => isFor('ann', request) && lastWords(request).endsWith('12 euros'),
  )!;
  // The whole conversation is compared, so that nothing can be missing or added between the wish
  // and Bob's answer.
  expect(textOf(answered)).toEqual([
    `user: ${wish}`,
    'assistant: ',
    expect.stringMatching(/^tool: Message queued/),
    'assistant: I have.',
    expect.stringMatching(/^user: \[Agent .*12 euros$/s),
  ]);

  model.answer(writeTo('ann', 'Or the red for 11?'));
  await say(backend, 'bob', 'Offer the red one, too');
  await waitUntil(() => model.requests.some(request => lastWords(request).endsWith('red for 11?')));
  await areIdle();
  const next = model.requests.find(request => lastWords(request).endsWith('red for 11?'))!;
  // The second message must find the first one and what Ann did about it, in this order.
  expect(textOf(next).slice(-3)).toEqual([
    expect.stringContaining('12 euros'),
    'assistant: Ordered.',
    expect.stringContaining('red for 11?'),
  ]);
});

test('the wish is there for the answer of another agent whatever was looked up for it', async () => {
  await using small = await startBackend(withModel(model, { agents: ['ann', 'bob'], contextLength: 24_000 }));
  // Eight files of 2000 lines with 30 characters each make 480,000 characters, far more than this
  // small context can hold. What was read has to give way, but the wish must not.
  const looks = Array.from({ length: 8 }, (_, i): ModelStep[] => {
    const path = join(small.dataDir, `prices-${i}.txt`);
    writeFileSync(path, 'A lamp, a chair, and a table.\n'.repeat(2000));
    return [{ toolCall: { name: 'read_file', arguments: { path } } }];
  });
  // `areIdle` asks the shared backend, so this one needs a check of its own. Its agents are listed
  // with a prefix before their id.
  const isIdle = async () =>
    (await small.json('/api/agents')).agents.find(({ id }: any) => id === 'CrewAI:ann').status === 'idle';
  model.answerAlways(request => answerReview(request) ?? 'I wait for Bob.');
  model.answer(...looks);
  await say(small, 'ann', 'Order the lamp if Bob finds it');
  await waitUntil(isIdle);
  model.answer(writeTo('ann', 'Here it is'));
  await say(small, 'bob', 'Tell Ann');
  await waitUntil(() => model.requests.some(request => lastWords(request).endsWith('Here it is')));
  const request = model.requests.find(request => lastWords(request).endsWith('Here it is'))!;
  // The last line is Bob's message. Before it only the wish and Ann's closing words may stand,
  // with no tool call or result between them.
  const said = textOf(request).filter((line: string) => !line.startsWith('system'));
  expect(said.slice(0, -1)).toEqual(['user: Order the lamp if Bob finds it', 'assistant: I wait for Bob.']);
});

test('an answer of another agent joins no turn of a trigger that knows nothing of the question', async () => {
  const trigger = {
    description: 'Jobs',
    type: 'event',
    event: 'job_created',
    instruction: 'Look at the job',
  };
  // Two promises fix the order: `isAsked` holds Bob's answer back until the trigger's turn is
  // speaking, and `isAnswered` keeps that turn open until his answer has been sent.
  const isAsked = Promise.withResolvers<void>();
  const isAnswered = Promise.withResolvers<void>();
  model.answerAlways(request => {
    const words = lastWords(request);
    if (words === 'Watch') return [{ toolCall: { name: 'register_trigger', arguments: trigger } }];
    if (words === 'Ask Bob for the price of a chair, and order one') return writeTo('bob', 'The chair?');
    if (words.endsWith('The chair?')) return [{ until: isAsked.promise }, ...writeTo('ann', '40 euros')];
    if (words.includes('Look at the job')) return [{ text: 'Looking' }, { until: isAnswered.promise }];
    return answerReview(request) ?? 'Fine.';
  });
  // Each turn has to end before the next step. The trigger must be registered before the job is
  // created, and Ann must be idle by then, so that the trigger begins a turn of its own.
  for (const words of ['Watch', 'Ask Bob for the price of a chair, and order one']) {
    const { taskId } = await say(backend, 'ann', words);
    await events.next('agent_progress', event => event.taskId === taskId && event.data.status === 'idle');
  }
  await backend.json('/api/jobs', { body: { title: 'Tidy up' } });
  await events.next('agent_progress', ({ data }) => data.text === 'Looking');
  isAsked.resolve();
  await events.next('agent_message', ({ content }) => content.endsWith('40 euros'));
  isAnswered.resolve();
  await areIdle();
  const request = model.requests.find(request => lastWords(request).endsWith('40 euros'))!;
  // Had the answer joined the trigger's turn, the question would be missing from this request.
  expect(textOf(request)).toContain('user: Ask Bob for the price of a chair, and order one');
});

test('what the user has stopped is no wish for the answer of another agent, either', async () => {
  model.answerAlways(request => answerReview(request) ?? 'Well.');
  // The first words show that the turn runs, and the wait keeps it open for the cancellation.
  model.answer([{ text: 'Looking' }, { wait: 15_000 }]);
  const { taskId } = await say(backend, 'ann', 'Order a sofa as soon as Bob has a price');
  await events.next('agent_progress', ({ data }) => data.text === 'Looking');
  await backend.json(`/api/crewai/chat/cancel/${taskId}`, { method: 'POST' });
  await areIdle();
  model.answer(writeTo('ann', 'The sofa is 300 euros'));
  await say(backend, 'bob', 'Tell Ann about the sofa');
  await waitUntil(() => model.requests.some(request => lastWords(request).endsWith('300 euros')));
  const { body } = model.requests.find(request => lastWords(request).endsWith('300 euros'))!;
  // The dot matches no line break, so the stopped wish must stand directly below the line that
  // calls it stopped. The record closes before Bob's message begins.
  expect(body.messages.at(-1).content).toMatch(
    /stopped.*\n\| "Order a sofa.*\n\[End of the record.*\]\n\n\[Agent /,
  );
  await areIdle();
});

test('two agents that answer each other for ever are stopped, until the user says more', async () => {
  // A refused message comes back to the model as the result of its tool call, so the refusals can
  // be counted in the requests.
  const refusals = () => model.requests.filter(request => /^Error: you and Agent/.test(lastWords(request)));
  model.answerAlways(request => {
    // Only the user's "Thank Bob" and messages from the other agent are thanked. A tool's result
    // gets "Done.", so each turn sends one message and then ends.
    const isNew = /^\[Agent |^Thank/.test(lastWords(request));
    return isNew ? writeTo(isFor('ann', request) ? 'bob' : 'ann', 'Thank you!') : 'Done.';
  });
  const notices = async () =>
    (await backend.json('/api/messages/history?type=system')).messages.filter((row: any) =>
      /20 messages/.test(row.content),
    );
  // The user's word in the second round starts the count anew. Each round therefore adds one
  // refusal and one notice, and the totals equal the number of the round.
  for (const round of [1, 2]) {
    await say(backend, 'ann', 'Thank Bob');
    await waitUntil(() => refusals().length === round);
    await areIdle();
    expect(await notices()).toHaveLength(round);
  }
  const sent = await backend.json('/api/messages/history?agentId=ann&limit=200');
  // Two rounds of at most 20 messages make 40; the refused ones were not sent.
  expect(
    sent.messages.filter((row: any) => row.content.endsWith('Thank you!') && row.type === 'agent_msg').length,
  ).toBeLessThanOrEqual(40);
});
