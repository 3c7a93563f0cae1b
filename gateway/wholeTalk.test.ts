/*
 * Leads one agent through a long talk, then runs a crew twice, against a model server that refuses
 * what the named vendor would. The server's handler tells from the first message who is asking.
 * Only requests of the agent's own chat are recorded and use up the script, which is filled anew
 * before each thing the user says. The records then show whether each request merely extended the
 * one before it, up to the next summary.
 */
import { expect, test } from 'vitest';
import { startBackend } from '../testing/backend.ts';
import { answerReview, say, withModel } from '../testing/chat.ts';
import {
  type ModelAnswer,
  type ModelRequest,
  type ModelStep,
  startModelServer,
} from '../testing/modelServer.ts';
import { strictVendors } from '../testing/strictVendors.ts';

const thinking: ModelAnswer = [{ reasoning: 'Let me think.' }, { wait: 30_000 }];
const call = (name: string, args: object): ModelAnswer => [{ toolCall: { name, arguments: args } }];
const look = (what: string): ModelStep => ({
  toolCall: { name: 'shell_command', arguments: { command: `echo ${what}` } },
});
const scout = { name: 'Sub', role: 'scout', goal: 'look', task_description: 'Look around', background: true };
/**
 * 18 characters times 200 are 3600, and six such stories are to push the talk past its context, so
 * that it is summarised more than once.
 */
const story = 'Once upon a time. '.repeat(200);

/** What the user says, what the model answers, first and after its tools, and what the user does while it thinks. */
const TALK: [string, ModelAnswer[], ('stops' | 'goes on')?][] = [
  ['Hello', ['Hello.']],
  ['Think', [thinking], 'stops'],
  ['Think longer', [thinking], 'goes on'],
  ['Say nothing', [[]]],
  ['Say a blank', [' \n']],
  ['Fail', [{ status: 400, body: { error: { message: 'Refused by a filter' } } }]],
  ['Look', [call('shell_command', { command: 'echo seen' }), 'I have looked.']],
  ['Look twice', [[look('one'), look('two')], 'I have looked twice.']],
  ['Look on', [call('shell_command', { command: 'sleep 30' })], 'goes on'],
  ['Send somebody', [call('spawn_agent', scout), 'Wait.', 'There is a door.']],
  ...[1, 2, 3, 4, 5, 6].map((n): [string, ModelAnswer[]] => [`Tell story ${n}`, [story]]),
  ['Think again', [thinking], 'stops'],
  ['Bye', ['Bye.']],
];

/**
 * A message without content, as one with only tool calls may be, gives an empty string.
 */
const textOf = ({ content }: any): string =>
  typeof content === 'string' ? content : (content ?? []).map((part: any) => part.text ?? '').join('\n\n');

test.each<[keyof typeof strictVendors, number]>([
  ['miniMax', 0],
  ['kimi', 0],
  ['qwenTemplate', 0],
  ['mistralTemplate', 1],
  ['gemmaTemplate', 2],
])('%s hears a whole talk with summaries, stops, sub-agents and a crew', async (name, refusalCount) => {
  const { protocol, refuse } = strictVendors[name];
  await using model = await startModelServer(protocol);
  const refusals: ModelAnswer[] = [];
  /** What was sent for the agent's chat, by the number of summaries behind it. */
  const chat: string[][] = [[]];
  let script: ModelAnswer[] = [];
  model.answerAlways((request: ModelRequest) => {
    const { messages } = request.body;
    // Refusals come before everything else: a refused request is neither recorded nor takes an
    // answer from the script, which is left for the repeat.
    const refusal = refuse(request.body);
    if (refusal) {
      refusals.push(refusal);
      return refusal;
    }
    const prompt = textOf(messages[0]);
    if (prompt.startsWith('你是上下文压缩器')) {
      // A summary replaces earlier messages, so later requests can't begin like those before it
      // and are compared in a list of their own. The first summary is 'Summary 2.', as the list
      // for the talk before it counts too.
      chat.push([]);
      return `Summary ${chat.length}.`;
    }
    // The order matters: a prompt that asks for JSON gets the decision even if it also names the
    // crew.
    if (prompt.includes('严格只输出 JSON')) return '{"action":"discuss"}';
    if (prompt.includes('临时子代理')) return 'I found a door.';
    if (prompt.includes('Night watch')) return 'I speak.';
    const review = answerReview(request);
    if (review) return review;
    chat.at(-1)!.push(messages.map(textOf).filter(Boolean).join('\n\n'));
    return script.shift()!;
  });

  await using backend = await startBackend(
    withModel(model, { agents: ['ann', 'ben'], contextLength: 16_384, viaGateway: true, env: {} }),
  );
  const events = await backend.events();
  for (const [words, answers, whatUserDoes] of TALK) {
    // A copy, since `shift` would empty the lists in TALK that the next vendor's run needs.
    // Answers left over from an interrupted turn are dropped here.
    script = [...answers];
    const { taskId } = await say(backend, 'ann', words);
    const is = (type: string) => (data: any) => data.taskId === taskId && data.type === type;
    // The user acts only once the answer has visibly begun. 'goes on' then speaks into the running
    // turn, while 'stops' waits until the cancellation is confirmed.
    if (whatUserDoes) await events.next('agent_progress', is('segments'));
    if (whatUserDoes === 'goes on') continue;
    if (whatUserDoes === 'stops') {
      await backend.json(`/api/crewai/chat/cancel/${taskId}`, { method: 'POST' });
      await events.next('agent_progress', is('cancelled'));
      continue;
    }
    const { type } = await events.next('agent_progress', one => is('complete')(one) || is('error')(one));
    // Empty and blank answers have to end as complete too; only the vendor's own error may fail a
    // turn.
    expect(type).toBe(words === 'Fail' ? 'error' : 'complete');
  }
  // The handler recognises the crew's prompts by this name.
  const crew = { name: 'Night watch', agentIds: ['ann', 'ben'], managerAgentId: 'ann' };
  const { id } = (await backend.json('/api/crewai/crews', { body: crew })).crew;
  for (const userInput of ['Speak', 'Speak on']) {
    const { taskId } = await backend.json(`/api/crewai/crews/${id}/run`, { body: { userInput } });
    const { data } = await events.next(
      'agent_progress',
      one => one.taskId === taskId && one.type === 'crew_step_completed',
    );
    expect(data.output).toBe('I speak.');
    await events.next('agent_progress', one => one.taskId === taskId && one.type === 'crew_completed');
  }

  expect(refusals).toHaveLength(refusalCount);
  expect(events.of('agent_progress').filter(({ type }) => /crew_(error|step_failed)/.test(type))).toEqual([]);
  // Fewer than two summaries would leave the comparison below with too little to prove.
  expect(chat.length).toBeGreaterThan(2);
  for (const requests of chat) {
    // The first request of a list has none before it and is compared with '', which always fits.
    // Any later one must repeat the whole text of its predecessor unchanged at its start.
    for (const [at, words] of requests.entries()) expect(words.startsWith(requests[at - 1] ?? '')).toBe(true);
  }
});
