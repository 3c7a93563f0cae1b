/*
 * Drives whole crew runs over HTTP against a started backend and a scripted model server, then
 * checks three traces of each run: the live progress events, the stored history and the prompts
 * the model received. The tests share one backend and one model server, and what the model answers
 * is chosen by who is asking, through a script that is emptied before each test. A test creates
 * its own crew, sends words to it as the chat page would, and waits for an event of that run.
 * Events and crews of earlier tests stay around, so the helpers select by task or crew id. A
 * restart replaces both the backend and its event stream.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startBackend, type TestBackend, waitUntil } from '../../../testing/backend.ts';
import { withModel } from '../../../testing/chat.ts';
import type { LiveEvents } from '../../../testing/liveEvents.ts';
import {
  type ModelAnswer,
  type ModelRequest,
  type ModelServer,
  startModelServer,
} from '../../../testing/modelServer.ts';

type Refusal = Extract<ModelAnswer, { status: number }>;
/**
 * One answer for each request of the same speaker. A single answer may itself be an array of
 * chunks, so in the script it needs another array around it, as in [endless('Half')]; otherwise
 * its chunks would be handed out one by one.
 */
type Answers = ModelAnswer[];

let model: ModelServer;
let backend: TestBackend;
let events: LiveEvents;
/** What the manager's model decides, and what each member says: always the same, or one answer after another. */
let script: Record<string, string | Refusal | Answers>;
/** A model takes its time: before it speaks, the page has stored what the user said. */
let isStored: Promise<unknown> = Promise.resolve();

beforeAll(async () => {
  model = await startModelServer();
  model.answerAlways(request => {
    const who = speaker(request);
    const line = script[who] ?? (who === 'decision' ? '{"action":"discuss"}' : `I am ${who}`);
    // Taking an answer shortens the list in the script. An emptied list doesn't fall back to the
    // default, so it needs an entry for each request expected.
    const answer = Array.isArray(line) ? line.shift()! : line;
    // Only plain strings wait for the user's message to be stored. Chunk lists and refusals go out
    // as they are.
    return typeof answer === 'string' ? [{ until: isStored }, { text: answer }] : answer;
  });
  backend = await startBackend(withModel(model, { agents: ['ann', 'ben'] }));
  events = await backend.events();
});
/**
 * Stops the backend first, as the new one takes over its data directory. Helpers look up the
 * shared variables when called, so a wait begun before the restart stays with the old event
 * stream.
 */
async function restart(): Promise<void> {
  await backend.stop();
  const { env } = withModel(model);
  backend = await startBackend({ dataDir: backend.dataDir, env });
  events = await backend.events();
}
afterAll(async () => {
  await backend?.[Symbol.asyncDispose]();
  // The directory may go only after the backend that writes to it has been disposed of.
  rmSync(backend.dataDir, { recursive: true, force: true });
  await model?.close();
});
beforeEach(() => {
  script = {};
  // Emptied in place, because the array belongs to the model server.
  model.requests.length = 0;
});

/**
 * Recognizes who is asking by the first message of the request. The two fixed phrases are tried
 * before the workspace path, from which "workspace/ann" gives "ann". A prompt with none of the
 * three throws.
 */
const speaker = ({ body }: ModelRequest): string => {
  const prompt: string = body.messages[0].content;
  if (prompt.includes('严格只输出 JSON')) return 'decision';
  if (prompt.includes('临时子代理')) return 'sub-agent';
  return /workspace\/(\w+)/.exec(prompt)![1]!;
};
/** What a member, or the manager while it decides, got to read in its newest turn. */
const read = (who: string): string[] =>
  model.requests
    .findLast(request => speaker(request) === who)!
    .body.messages.slice(1)
    .map((message: any) => message.content);
/**
 * Says something and then stays silent for 15 seconds, which gives a test time to interrupt it.
 * The last word would turn up in the output if nothing did.
 */
const endless = (text: string): ModelAnswer => [{ text }, { wait: 15_000 }, { text: 'never' }];

/**
 * By default ann manages and ben is the other member. Properties in the argument win over these,
 * and a crew created with tasks works through them instead of discussing.
 */
async function createCrew(more: object = {}): Promise<string> {
  const crew = { name: 'Desk', agentIds: ['ann', 'ben'], managerAgentId: 'ann', ...more };
  return (await backend.json('/api/crewai/crews', { body: crew })).crew.id;
}
/** Sends a message to a crew as the chat screen does, which stores it once the crew has taken it. */
async function tell(crewId: string, userInput: string): Promise<any> {
  // Set before the run is requested, because the model may be asked before that request returns.
  // When two messages are sent in parallel, the later call's promise replaces the earlier one.
  const stored = Promise.withResolvers<void>();
  isStored = stored.promise;
  // The session id must be "crew-" followed by the crew's id, or the run is refused, as the last
  // test shows.
  const body = { userInput, chatSessionId: `crew-${crewId}` };
  const acceptance = await backend.json(`/api/crewai/crews/${crewId}/run`, { body });
  const message = { from: 'dashboard', to: crewId, content: userInput, type: 'crew_chat' };
  await backend.json('/api/messages', { body: message });
  stored.resolve();
  return acceptance;
}
const cancel = (taskId: string) => backend.json(`/api/crewai/chat/cancel/${taskId}`, { method: 'POST' });
/**
 * Also finds events that have already arrived: the first test asks for a delta after the run has
 * completed.
 */
const next = (taskId: string, type: string) =>
  events.next('agent_progress', data => data.taskId === taskId && data.type === type);
/** What a run has reported, in short: the streamed text and the tools left out. */
const reported = (taskId: string): string[] =>
  events
    .of('agent_progress')
    .filter(({ taskId: id, type }) => id === taskId && /^(crew_|agent_status|complete)/.test(type))
    .map(({ type, data }) => `${type} ${data.agentId ?? ''} ${data.status ?? data.output ?? ''}`.trim());
/** How a member's speech ended, by what it had said. */
const endOf = async (crewId: string, text: string): Promise<string> => {
  const { messages } = await backend.json(`/api/messages/history?crewId=${crewId}`);
  // The text has to match the whole content, and the first match counts, so a test should give
  // each speech it looks up its own words.
  return JSON.parse(messages.find(({ content }: any) => content === text).details_json).end;
};
const history = async (crewId: string): Promise<string[]> => {
  const { messages } = await backend.json(`/api/messages/history?crewId=${crewId}`);
  return messages.map(({ from_agent, content }: any) => `${from_agent}: ${content}`);
};

test('lets the members discuss, each knowing what was said before', async () => {
  const crewId = await createCrew();
  // The words before the JSON show that the decision is picked out of surrounding prose. It names
  // ben only, yet ann, the manager, speaks first.
  script['decision'] = 'So: {"action":"discuss","participants":[{"agentId":"ben","focus":"the price"}]}';
  const { taskId, ...acceptance } = await tell(crewId, 'Shall we?');
  expect(acceptance).toEqual({ success: true, status: 'processing' });
  expect(taskId).toMatch(/^nr-crew-\d{13}-[0-9a-z]{6}$/);
  await next(taskId, 'crew_completed');

  // The four events a speech produces. Listing them per member proves that ben begins only once
  // ann is idle again.
  const speech = (who: string) => [
    `agent_status ${who} busy`,
    `crew_step_started ${who}`,
    `crew_step_completed ${who} I am ${who}`,
    `agent_status ${who} idle`,
  ];
  expect(reported(taskId)).toEqual([
    'crew_started',
    'crew_orchestrating ann',
    ...speech('ann'),
    ...speech('ben'),
    'crew_completed',
  ]);
  const delta = await next(taskId, 'delta');
  expect(delta).toMatchObject({ agentId: 'ann', crewId, data: { text: 'I am ann', agentName: 'Agent ann' } });
  // A member reads each earlier line as a message of its own, and its instruction, with the focus
  // from the decision, comes last.
  expect(read('ben')).toEqual([
    '用户: Shall we?',
    'Agent ann: I am ann',
    '轮到你发言。你的角度：the price。请直接发言（不要再念出发言角度）。',
  ]);
  expect(await history(crewId)).toEqual(['dashboard: Shall we?', 'ann: I am ann', 'ben: I am ben']);

  await next((await tell(crewId, 'And Agent ben?')).taskId, 'crew_completed');
  const discussion = '用户: Shall we?\nAgent ann: I am ann\nAgent ben: I am ben\n用户: And Agent ben?';
  expect(read('decision')[0]).toBe(`讨论现场（最近）:\n${discussion}\n\n用户最新消息: And Agent ben?`);
  // Three lines from the first run, the new question and the instruction make five. Had ann spoken
  // before ben again, there would be six.
  expect(read('ben')).toHaveLength(5);
});

test('turns to the newest of several quick messages, and remembers all of them', async () => {
  const crewId = await createCrew();
  script['ann'] = [endless('Let me'), 'Third'];
  const first = await tell(crewId, 'One');
  // The first run must be in the middle of its speech before the other messages arrive, or there
  // would be nothing to interrupt.
  await next(first.taskId, 'delta');
  const [second, third] = await Promise.all([tell(crewId, 'Two'), tell(crewId, 'Three')]);
  await next(third.taskId, 'crew_completed');

  // The first two events, start and orchestration, are skipped. The interrupted speech still ends
  // properly, with its partial text and an idle status.
  expect(reported(first.taskId).slice(2)).toEqual([
    'agent_status ann busy',
    'crew_step_started ann',
    'crew_step_completed ann Let me',
    'agent_status ann idle',
  ]);
  expect((await next(first.taskId, 'crew_step_completed')).data.taskDescription).toBe('发言被用户打断');
  expect(await endOf(crewId, 'Let me')).toBe('interrupted');
  expect(reported(second.taskId)).not.toContain('crew_step_started ann');
  const tasks = events.of('agent_progress').map(({ taskId }) => taskId);
  const ofRuns = tasks.filter(id => [first, second, third].some(({ taskId }) => taskId === id));
  // The runs must not overlap. Sorting by run is stable, so it changes nothing if the events came
  // run by run; an order such as first, second, first would differ.
  expect(ofRuns).toEqual([...ofRuns].sort((a, b) => order(a) - order(b)));
  function order(id: string): number {
    return [first, second, third].findIndex(({ taskId }) => taskId === id);
  }
  // "Two" got no speech of its own, but it stays in the discussion that the third run reads.
  expect(read('ben').slice(0, -1)).toEqual([
    '用户: One',
    'Agent ann: Let me',
    '用户: Two',
    '用户: Three',
    'Agent ann: Third',
  ]);
  // Compared without regard to order, since two of the messages are sent in parallel and either
  // may be stored first.
  expect((await history(crewId)).toSorted()).toEqual(
    [
      'dashboard: One',
      'ann: Let me',
      'dashboard: Two',
      'dashboard: Three',
      'ann: Third',
      'ben: I am ben',
    ].toSorted(),
  );
});

test('stops at once when it is cancelled, and lets the next message wait for that', async () => {
  const crewId = await createCrew();
  script['decision'] = [endless('{')];
  const { taskId } = await tell(crewId, 'Think');
  await next(taskId, 'crew_orchestrating');
  // Cancelling has to hit a request that is under way, so that its closing can be observed below.
  await waitUntil(() => model.requests.length === 1);
  expect(await cancel(taskId)).toEqual({ success: true });
  await model.requests[0]!.closed;
  // A cancelled run takes a moment to wind up, and until then it can be cancelled again. Polling
  // until that is refused shows that it has ended.
  await waitUntil(async () => !(await cancel(taskId)).success);
  expect(await cancel(taskId)).toEqual({ success: false, error: 'Task not found' });
  expect(reported(taskId)).toEqual(['crew_started', 'crew_orchestrating ann']);

  script = { ann: [endless('Half')] };
  const speaking = await tell(crewId, 'Speak');
  await next(speaking.taskId, 'delta');
  // The speech under way already has its answer, so emptying the script affects only the next run.
  script = {};
  // Sent together on purpose: the new run has to wait until the cancelled speech is recorded.
  // Otherwise "Half" would not stand before "Go on" in what ann reads.
  const [, after] = await Promise.all([cancel(speaking.taskId), tell(crewId, 'Go on')]);
  await next(after.taskId, 'crew_completed');
  expect(reported(speaking.taskId).at(-2)).toBe('crew_step_completed ann Half');
  expect(await endOf(crewId, 'Half')).toBe('cancelled');
  expect(read('ann').slice(0, -1)).toEqual(['用户: Think', '用户: Speak', 'Agent ann: Half', '用户: Go on']);
});

test('is cut off by the end of the program, and not cancelled', async () => {
  const crewId = await createCrew();
  script = { ann: [endless('Half')] };
  const { taskId } = await tell(crewId, 'Speak');
  await next(taskId, 'delta');
  // Must be awaited from before the restart, because the event comes over the stream of the
  // backend that is being stopped.
  const told = next(taskId, 'cancelled');
  await Promise.all([told, restart()]);
  expect((await told).data.isCutOff).toBe(true);
  expect(await endOf(crewId, 'Half')).toBe('cut-off');
});

test('a full disk ends no discussion, and what was said is stored once there is room', async () => {
  const crewId = await createCrew();
  const database = new DatabaseSync(join(backend.dataDir, 'db', 'morlith.db'));
  // A second connection to the backend's database makes each delete from this table fail with the
  // message of a full disk. Storing the user's message still works, so only the speeches are held
  // back.
  database.exec(`CREATE TRIGGER full BEFORE DELETE ON running_replies
    BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`);
  await next((await tell(crewId, 'Shall we?')).taskId, 'crew_completed');
  expect(await history(crewId)).toEqual(['dashboard: Shall we?']);
  database.exec('DROP TRIGGER full');
  database.close();
  await next((await tell(crewId, 'And now?')).taskId, 'crew_completed');
  const round = ['ann: I am ann', 'ben: I am ben'];
  // The speeches held back in the first run appear before the second question, where they belong,
  // and not at the end.
  expect(await history(crewId)).toEqual(['dashboard: Shall we?', ...round, 'dashboard: And now?', ...round]);
});

test('makes a plan first in words, and as a block once the user agrees', async () => {
  const crewId = await createCrew();
  script['decision'] = '{"action":"propose","mode":"plan"}';
  script['ann'] = 'First this, then that. Shall it become a workflow?';
  await next((await tell(crewId, 'Make a plan')).taskId, 'crew_completed');
  expect(read('ann').at(-1)).toContain('"需要我把这个方案制作成工作流吗？"');
  expect(read('ann').at(-1)).toContain('"Shall I turn this plan into a workflow?"');
  expect(read('ann').at(-1)).toContain('执行步骤的 Agent 看不到这里的任何对话');

  const plan = '[PLAN]\n```json\n{"title":"T","steps":[{"title":"S","agent":"Agent ben"}]}\n```\n[/PLAN]';
  // The first block has no steps and is turned down, so ann is asked a second time. Only the
  // second block shows up in the reported events.
  script['ann'] = ['[PLAN] {"title":"T","steps":[]} [/PLAN]', plan];
  const { taskId } = await tell(crewId, '好的');
  await next(taskId, 'crew_completed');
  expect(read('ann').at(-1)).toContain('执行步骤的 Agent 看不到这里的任何对话');
  // There is no orchestration event: after a proposal, a plain "好的" counts as consent without
  // asking the manager's model.
  expect(reported(taskId)).toEqual([
    'crew_started',
    'agent_status ann busy',
    'crew_step_started ann',
    `crew_step_completed ann ${plan}`,
    'agent_status ann idle',
    'crew_completed',
  ]);
  expect(read('ann').slice(0, 3)).toEqual([
    '用户: Make a plan',
    'Agent ann: First this, then that. Shall it become a workflow?',
    '用户: 好的',
  ]);

  script = {};
  const again = await tell(crewId, '好的');
  await next(again.taskId, 'crew_completed');
  // The plan block has used up the proposal, so the same word now goes through the manager's
  // decision like any other.
  expect(reported(again.taskId)).toContain('crew_orchestrating ann');
});

test('lets its model tell who agrees in other words from who wants a change', async () => {
  const crewId = await createCrew();
  script['ann'] = 'First this, then that. Shall it become a workflow?';
  // The order matters. The proposal is renewed once, then outlasts a question that is merely
  // discussed, and is agreed to at the end. A null stands for a decision to discuss.
  const answers = {
    'Make a plan': 'plan',
    'Yes, but that comes first': 'plan',
    'Agent ann, who writes it?': null,
    'I like it that way': 'plan-final',
  };
  for (const [words, mode] of Object.entries(answers)) {
    script['decision'] = mode ? `{"action":"propose","mode":"${mode}"}` : '{"action":"discuss"}';
    await next((await tell(crewId, words)).taskId, 'crew_completed');
    expect(read('ann').at(-1)!.startsWith('用户已确认')).toBe(mode === 'plan-final');
  }
  // Nobody has proposed anything since.
  await next((await tell(crewId, 'And now?')).taskId, 'crew_completed');
  // The script still decides on "plan-final" here, but without an open proposal that decision
  // doesn't take effect, and ann is told to write no plan block.
  expect(read('ann').at(-1)).toContain('不要输出 [PLAN] 方案块');
});

test('knows after a pause and a restart that the user may agree to a plan', async () => {
  const crewId = await createCrew();
  script = { decision: '{"action":"propose","mode":"plan"}', ann: 'This first. Shall it become a workflow?' };
  await next((await tell(crewId, 'Make a plan')).taskId, 'crew_completed');
  // Words of consent that the manager's model has to recognize, unlike the plain "好的" above.
  const agree = async () => {
    script['decision'] = '{"action":"propose","mode":"plan-final"}';
    await next((await tell(crewId, 'Yes, please.')).taskId, 'crew_completed');
    return read('ann').at(-1);
  };
  await next((await tell(crewId, 'Wait a moment')).taskId, 'crew_completed');
  expect(await agree()).toContain('用户已确认');
  await restart();
  const isProposed = () =>
    model.requests.some(({ body }) => body.messages[0].content.includes('如果 Manager 提出过方案'));
  const plan = '[PLAN]{"title":"T","steps":[{"title":"S","agent":"Agent ben"}]}[/PLAN]';
  // Until now ann has answered in words only, which keeps the proposal open over the restart. This
  // block closes it.
  script['ann'] = plan;
  expect(await agree()).toContain('用户已确认');
  expect(isProposed()).toBe(true);

  // What has become a job isn't made again.
  await restart();
  // Earlier prompts contain the passage that isProposed looks for, so they have to go before the
  // check.
  model.requests.length = 0;
  script = { decision: '{"action":"propose","mode":"plan-final"}' };
  await next((await tell(crewId, 'Go on')).taskId, 'crew_completed');
  expect(isProposed()).toBe(false);
  expect(read('ann').at(-1)).not.toContain('用户已确认');
});

test('lets the manager answer when its decision is nonsense', async () => {
  const crewId = await createCrew();
  // One answer without JSON and one that breaks off. After two useless decisions the manager
  // answers by itself, and ben isn't asked.
  script['decision'] = ['Everybody!', '{ "action": '];
  const { taskId } = await tell(crewId, 'What now?');
  await next(taskId, 'crew_completed');
  expect(read('decision')[0]).toContain('请只输出 JSON 对象');
  expect(read('ann').at(-1)).toContain('直接回答用户的问题');
  expect(model.requests.map(speaker)).toEqual(['decision', 'decision', 'ann']);
});

test('lets a member wait for its sub-agents before it speaks', async () => {
  const crewId = await createCrew({ agentIds: ['ann'] });
  const task = { name: 'Sub', role: 'scout', goal: 'look', task_description: 'Look', background: true };
  script['ann'] = [[{ toolCall: { name: 'spawn_agent', arguments: task } }], 'Wait.', 'It is there.'];
  // Holds back the sub-agent until ann has made her second request, so it is surely still at work
  // when she says "Wait.". Her third answer can then build on its result.
  const isAwaited = waitUntil(() => model.requests.filter(request => speaker(request) === 'ann').length > 1);
  script['sub-agent'] = [[{ until: isAwaited }, { text: 'Found it' }]];
  const { taskId } = await tell(crewId, 'Where is it?');
  const { data } = await next(taskId, 'crew_step_completed');
  // What ann said before and after waiting becomes one speech, joined by an empty line.
  expect(data).toMatchObject({ output: 'Wait.\n\nIt is there.', steps: [{ name: 'spawn_agent', ok: true }] });
  expect(read('ann').join()).toContain('Found it');
  expect((await next(taskId, 'subagent_progress')).data).toMatchObject({ agentId: 'ann', crewId });
});

test('falls silent when the user asks for it', async () => {
  const crewId = await createCrew();
  script['ann'] = [endless('Another thing')];
  const { taskId } = await tell(crewId, 'Speak');
  await next(taskId, 'delta');
  const pause = await tell(crewId, '休息一下');
  expect(pause).toMatchObject({ success: true, status: 'completed' });
  await next(pause.taskId, 'crew_completed');
  // The decision and ann's speech. The request for a pause is settled without the model, hence the
  // status "completed" right away.
  expect(model.requests).toHaveLength(2);
  const rest = 'OK, discussion paused. Just say the word when you want to continue.';
  expect(await history(crewId)).toContain(`system: ${rest}`);
  expect(await history(crewId)).toContain('ann: Another thing');
});

test('runs its tasks in order and hands on what came of them', async () => {
  const tasks = [
    { id: 'task-01', agentId: 'ben', description: 'Draft {input}\nin two lines', order: 0 },
    { id: 'task-02', agentId: '', description: 'Correct it', order: 1 },
  ];
  const crewId = await createCrew({ tasks });
  script['ben'] = 'x'.repeat(4500);
  script['ann'] = [[{ reasoning: 'Hm' }, { text: 'Done.' }]];
  // Both are special patterns in the replacement string of String.replace. They must reach ben
  // unchanged in place of {input}.
  const { taskId } = await tell(crewId, "$& and $'");
  expect((await next(taskId, 'crew_started')).data).toMatchObject({ taskCount: 2, silent: false });
  expect((await next(taskId, 'crew_completed')).data).toEqual({ crewName: 'Desk', result: 'Done.' });

  expect(read('ben')).toEqual(["Draft $& and $'\nin two lines"]);
  // Of ben's 4500 characters the next task gets the first 4000, while the events and the history
  // below keep 2000.
  expect(read('ann')).toEqual([`Correct it\n\n[上一步产出]\n${'x'.repeat(4000)}`]);
  const cut = 'x'.repeat(2000);
  expect(reported(taskId)).toEqual([
    'crew_started',
    'agent_status ben busy',
    'crew_step_started ben',
    'complete',
    `crew_step_completed ben ${cut}`,
    'agent_status ben idle',
    'agent_status ann busy',
    'crew_step_started ann',
    'complete',
    'crew_step_completed ann Done.',
    'agent_status ann idle',
    'crew_completed',
  ]);
  const answers = events
    .of('agent_progress')
    .filter(data => data.taskId === taskId && data.type === 'complete');
  expect(answers[1]).toMatchObject({
    agentId: 'ann',
    crewId,
    data: { stepIndex: 2, llmCalls: 1, segments: [{ type: 'reasoning' }, { type: 'text', text: 'Done.' }] },
  });
  // The page stores the user's message while the run is already going, so its place among the
  // other lines isn't fixed.
  const lines = (await history(crewId)).filter(line => !line.startsWith('dashboard'));
  // Only the first line of a description is shown: "in two lines" is left out.
  expect(lines).toEqual([
    'system: [Crew] "Desk" started',
    "system: [Agent ben] Started task: Draft $& and $'",
    `ben: ${cut}`,
    "system: [Agent ben] Completed task: Draft $& and $'",
    'system: [Agent ann] Started task: Correct it',
    'ann: Done.',
    'system: [Agent ann] Completed task: Correct it',
    'system: [Crew] Execution completed',
  ]);
});

const refused: Refusal = { status: 401, body: { error: { message: 'Wrong key' } } };

test('ends its tasks at the first that fails', async () => {
  // Both tasks have the same order number, so their place in the list decides, and ben comes
  // first.
  const task = (agentId: string) => ({ id: agentId, agentId, description: 'Work', order: 0 });
  const crewId = await createCrew({ tasks: [task('ben'), task('ann')] });
  script['ben'] = refused;
  const { taskId } = await tell(crewId, '');
  expect((await next(taskId, 'crew_error')).data.error).toMatch(/^The API key is invalid.*Wrong key/);
  expect(reported(taskId).slice(-4)).toEqual([
    'crew_step_started ben',
    'crew_step_failed ben',
    'agent_status ben idle',
    'crew_error',
  ]);
  expect(model.requests.map(speaker)).toEqual(['ben']);
});

test('goes on without a member that fails, and says why', async () => {
  const crewId = await createCrew();
  script['ann'] = refused;
  const { taskId } = await tell(crewId, 'Well?');
  await next(taskId, 'crew_completed');
  expect((await next(taskId, 'crew_step_failed')).data).toMatchObject({
    agentId: 'ann',
    agentName: 'Agent ann',
  });
  const [, failure, ...others] = await history(crewId);
  expect(failure).toMatch(/^system: \[Agent ann\] Task failed: The API key is invalid.*Wrong key/);
  expect(others).toEqual(['ben: I am ben']);
  // The next member reads the reason too, in the place where ann's words would have stood.
  expect(read('ben')[1]).toMatch(/^系统: Agent ann没能回答：The API key is invalid/);
});

test('says why a speech is not whole', async () => {
  const crewId = await createCrew();
  script['ann'] = [[{ text: 'And so' }, { finish: 'length' }]];
  // Ends without any text. The speech is stored all the same, with empty content, and endOf finds
  // it by that.
  script['ben'] = [[{ finish: 'content_filter' }]];
  await next((await tell(crewId, 'Well?')).taskId, 'crew_completed');
  expect(await history(crewId)).toEqual(['dashboard: Well?', 'ann: And so', 'ben: ']);
  expect([await endOf(crewId, 'And so'), await endOf(crewId, '')]).toEqual(['length', 'filtered']);
});

// Each case prepares its fault and returns the id of the crew to talk to: one swaps in an unknown
// id, the other keeps the crew and makes its manager's model refuse.
test.each<[string, (crewId: string) => Promise<string>, RegExp]>([
  ['is gone', async () => 'crew-gone-404', /^项目组不存在: crew-gone-404$/],
  [
    'has a manager whose model refuses',
    async crewId => {
      script['decision'] = refused;
      return crewId;
    },
    /^The API key is invalid.*Wrong key/,
  ],
])('tells that a crew %s', async (_fault, prepare, error) => {
  const crewId = await prepare(await createCrew());
  const { taskId, status } = await tell(crewId, 'Hello?');
  // Even an unknown crew is accepted at first. The error follows as an event of the run.
  expect(status).toBe('processing');
  expect((await next(taskId, 'crew_error')).data.error).toMatch(error);
});

test('refuses the chat session of another crew', async () => {
  // For a crew with the id "crew-1" the matching session would be "crew-crew-1".
  const response = await backend.request('/api/crewai/crews/crew-1/run', {
    body: { chatSessionId: 'crew-1' },
  });
  expect(response.status).toBe(400);
  expect(await response.json()).toEqual({ success: false, message: 'chatSessionId does not match crew id' });
});
