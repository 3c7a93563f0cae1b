/*
 * Runs ten questions through a real backend against a model server that refuses requests as a
 * strict vendor would. The server picks its answer from ANSWERS by the question's number and by
 * how often that question was asked before. Some answers never end, and the next question then
 * interrupts them. At the end the test counts the refusals and looks into the last request, which
 * must still hold the results of the finished tools.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startBackend } from '../testing/backend.ts';
import { say } from '../testing/chat.ts';
import { type ModelAnswer, type ModelRequest, startModelServer } from '../testing/modelServer.ts';
import { type StrictVendor, strictVendors } from '../testing/strictVendors.ts';

const call = (command: string) => ({
  toolCall: { id: `call_${command.replace(' ', '_')}`, name: 'shell_command', arguments: { command } },
});
/**
 * The test goes on at the first sign of such an answer, so the next question arrives during the
 * wait.
 */
const endless = { wait: 30_000 };

/** What the model answers to the questions 0 to 9, first and after its tools. Some it never finishes. */
const ANSWERS: ModelAnswer[][] = [
  [[{ reasoning: 'Hm.' }, { text: 'A0' }]],
  [[{ reasoning: 'Two.' }, { text: 'I look.' }, call('echo one'), call('echo two')], 'A1'],
  [[{ reasoning: 'Slow.' }, call('sleep 30'), call('echo three')]],
  ['A3'],
  [[{ text: 'Once upon' }, endless]],
  [
    [{ reasoning: 'One.' }, call('echo four')],
    [{ reasoning: 'Two more.' }, call('echo five'), call('echo six')],
    'A5',
  ],
  [[{ reasoning: 'Let me think.' }, endless]],
  ['A7'],
  [[{ reasoning: 'Again.' }, call('echo seven')], 'A8'],
  ['A9'],
];

/** A vendor that speaks the protocol strictly, and keeps what it had to refuse. */
async function startVendor({ protocol, refuse }: StrictVendor) {
  const refusals: ModelAnswer[] = [];
  const asked = new Map<number, number>();
  const server = await startModelServer(protocol);
  server.answerAlways(({ body }: ModelRequest) => {
    // A refused request doesn't count as a step, so a corrected repeat gets the answer that the
    // first try would have had.
    const refusal = refuse(body);
    if (refusal) {
      refusals.push(refusal);
      return refusal;
    }
    // The greedy start finds the last question in the history: with questions 0 to 5 in the
    // messages this gives 5. Some protocols call the list `messages`, others `contents`.
    const question = Number(/.*Question (\d)/s.exec(JSON.stringify(body.messages ?? body.contents))![1]);
    const step = asked.get(question) ?? 0;
    asked.set(question, step + 1);
    return ANSWERS[question]![step]!;
  });
  return Object.assign(server, { refusals });
}

test.each<[keyof typeof strictVendors, number]>([
  ['groq', 0],
  ['mistral', 0],
  ['aggregator', 3],
  ['anthropic', 0],
  ['gemini', 0],
  ['ollama', 0],
  ['deepSeek', 0],
])('talks to %s through tools, interruptions and ten messages', async (name, refusals) => {
  // The vendor starts first because the backend's configuration needs its address, and is disposed
  // of last.
  await using vendor = await startVendor(strictVendors[name]);
  await using backend = await startBackend({
    prepare(dataDir) {
      const { baseUrl } = vendor;
      const { provider, model = 'm-1' } = strictVendors[name];
      const entry = {
        id: 'm',
        name: 'M',
        provider,
        model,
        baseUrl,
        apiKey: 'key',
        reasoningEffort: 'high',
      };
      mkdirSync(join(dataDir, 'config'), { recursive: true });
      writeFileSync(
        join(dataDir, 'config', 'models.json'),
        JSON.stringify({ formatVersion: 2, llms: [entry], activeLlmId: 'm' }),
      );
    },
  });
  const events = await backend.events();
  for (const [question, answers] of ANSWERS.entries()) {
    const { taskId } = await say(backend, 'agent-001', `Question ${question}`);
    const own = (type: string) => (data: any) => data.taskId === taskId && data.type === type;
    // Questions 2, 4 and 6 are left unfinished. Question 0 ends although its last answer is a
    // list.
    if (typeof answers.at(-1) === 'string' || question === 0) {
      const isEnd = (data: any) => own('complete')(data) || own('error')(data);
      const { data } = await events.next('agent_progress', isEnd);
      expect(data.response).toMatch(new RegExp(`A${question}$`));
    } else await events.next('agent_progress', own('segments'));
  }
  expect(vendor.refusals).toHaveLength(refusals);
  // Tool output is a string within JSON and may be escaped more than once, so the pattern takes
  // any number of backslashes before the n. 'three' must be missing: its call stood behind 'sleep
  // 30' in question 2, which was interrupted.
  const results = JSON.stringify(vendor.requests.at(-1)!.body).match(/(?<=\[stdout\]\\+n)\w+/g);
  expect(results).toEqual(['one', 'two', 'four', 'five', 'six', 'seven']);
  expect(events.of('llm_proxy_degraded')).toEqual([]);
});
