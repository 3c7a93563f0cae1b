/*
 * Plays whole turns against a model server whose answers the tests set beforehand, and reads in
 * the requests that reach it what an agent is told above the user's words. The modules and their
 * database are set up once for all tests, so each test takes an agent of its own, with a chat that
 * is still empty. A test lets something happen, for instance with wake, note or begin, waits until
 * the agent is idle, and then speaks as the user with ask, which returns the message as the model
 * got it.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { waitUntil } from '../../../../testing/backend.ts';
import { answerReview, withModel } from '../../../../testing/chat.ts';
import {
  type ModelAnswer,
  type ModelRequest,
  type ModelServer,
  startModelServer,
  wordsOf,
} from '../../../../testing/modelServer.ts';
import { beginWorkflowState, endWorkflowState } from '../../../models/workflowState.ts';
import type { ChatNote } from '../../../shared/records/chat.ts';
import {
  AGENT_MESSAGE,
  ROWS_WAIT,
  writeCloseout,
  writeWake,
} from '../../../shared/rules/messages/agentPrompts.ts';
import type { TurnMessage } from '../turnMessage.ts';

// Most of what comes into a chat has no route of its own: this test hands it to the queue as its senders do.

const AGENTS = ['ann', 'ben', ...'abcdefghijklmnopqrst'].map(name => `r-${name}`);

let model: ModelServer;
/**
 * These are types only and load nothing. The modules themselves are imported in beforeAll, once
 * the environment names the model server and the data directory.
 */
let queue: typeof import('../queue.ts');
let chat: typeof import('../../chat/index.ts');
let log: typeof import('../../../models/messageLog.ts');
let queryRun: typeof import('../../../models/db.ts').queryRun;
let saveRunningReply: typeof import('../../../models/runningReplies.ts').saveRunningReply;
let runningRepliesOf: typeof import('../index.ts').runningRepliesOf;
/** Nobody else has spoken to it. */
let agent: string;
/**
 * The first two agents, r-ann and r-ben, are the ones others write to or hear from, so counting
 * starts behind them. The letters a to t are enough for 20 tests; one more would find no agent.
 */
let others = 2;

beforeAll(async () => {
  model = await startModelServer();
  const { env, prepare } = withModel(model, { agents: AGENTS, contextLength: 100_000 });
  Object.assign(process.env, env);
  prepare!(process.env.VANTREL_DATA_DIR!);
  const database = await import('../../../models/db.ts');
  database.initDb();
  ({ queryRun } = database);
  const { offerServices } = await import('../../../runtime/tools/index.ts');
  offerServices((await import('../../toolServices.ts')).toolServices);
  queue = await import('../queue.ts');
  chat = await import('../../chat/index.ts');
  log = await import('../../../models/messageLog.ts');
  ({ saveRunningReply } = await import('../../../models/runningReplies.ts'));
  ({ runningRepliesOf } = await import('../index.ts'));
});
afterAll(() => model?.close());
beforeEach(() => {
  agent = AGENTS[others++]!;
  // This is what the model says whenever no answer set with model.answer is left, for instance
  // after the tool call in the case of send_agent_message, whose turn therefore ends with "Well.".
  model.answerAlways(request => answerReview(request) ?? 'Well.');
});

const isIdle = () => waitUntil(() => !queue.isAgentBusy(agent));
/**
 * By default a message breaks off the answer to the user's earlier one; with preempt set to false
 * in the last argument it waits for its turn instead.
 */
const write = (content: string, more: object = {}) =>
  chat.sendUserMessage(
    { adapterName: 'CrewAI', agentId: agent, isBuiltIn: true },
    { agentId: agent, content, ...more },
  );

/** The user says something, and the model is asked; answers what it reads as the user's message. */
async function ask(content: string, more: object = {}): Promise<string> {
  await write(content, more);
  // Sending resolves before the model has answered, so the request can only be read once the turn
  // is over.
  await isIdle();
  return lastMessage(lastRequest());
}
/** Its newest one: other agents may ask the model, too. */
const lastRequest = () =>
  model.requests.findLast(({ body }) => body.messages[0].content.includes(`${agent}.md`))!;
const lastMessage = ({ body }: ModelRequest): string =>
  body.messages.findLast((message: any) => message.role === 'user').content;

/** Something wakes the agent, which answers. */
async function wake(answer: ModelAnswer, message: Omit<TurnMessage, 'inter'> & { from?: string }) {
  const { from, ...rest } = message;
  const { type = '', content } = rest;
  const timestamp = new Date().toISOString();
  // Without a sender there is no card for the chat: a step of a job is sent this way, and the
  // record then begins with what the agent said.
  const inter = from && { inter: { id: crypto.randomUUID(), type, from, to: agent, content, timestamp } };
  // The answer has to be there before the message is sent, as the turn may begin at once.
  model.answer(answer);
  await queue.send(agent, { preempt: false, ...rest, ...inter });
  await isIdle();
}
const hook = (task: string): Parameters<typeof wake>[1] => ({
  type: 'hook',
  content: writeWake({ trigger: 'New guests', task }, 'h1'),
  from: 'hook',
});
const fromBen = (text: string): Parameters<typeof wake>[1] => ({
  type: 'agent_msg',
  content: AGENT_MESSAGE.write({ convention: ' — …', text }),
  from: 'r-ben',
});
const note = (content: ChatNote) =>
  chat.keepMessage({ type: 'chat_note', from: 'system', to: agent, content: JSON.stringify(content) });

/**
 * The three names become the place in the told line, "Inn › Rooms › Check", and the state stands
 * in brackets behind it.
 */
const closeout = writeCloseout({
  ...{ executionId: 'e1', state: 'completed', facts: [], output: 'Three rooms are free.' },
  ...{ business: { name: 'Inn' }, pipeline: { name: 'Rooms' }, node: { name: 'Check' } },
});

// Each case has a name, what happens before the user writes, and the lines of the record that must
// come of it, without their times. Lines with a bar are the text below the head before them.
test.each<[string, () => Promise<unknown> | unknown, string[]]>([
  [
    'a trigger that woke it',
    () => wake('Literal names, or names for guests?', hook('Print the name tags')),
    [
      'Your trigger "New guests" woke you:',
      '| Print the name tags',
      'You said:',
      '| Literal names, or names for guests?',
    ],
  ],
  [
    'a row that woke it',
    () => wake('Red or blue?', hook(ROWS_WAIT.write({ table: 'Guests', node: 'Inn', task: '调用 claim' }))),
    ['Rows in "Guests" at "Inn" woke you', 'You said:', '| Red or blue?'],
  ],
  [
    'a message of another agent',
    () => wake('Shall I lend Ben the van?', fromBen('May I have the van?')),
    ['"Agent r-ben" wrote to you:', '| May I have the van?', 'You said:', '| Shall I lend Ben the van?'],
  ],
  [
    'what it has written to another agent for a trigger',
    () =>
      wake(
        [
          {
            toolCall: { name: 'send_agent_message', arguments: { agent_id: 'r-ann', content: 'How many?' } },
          },
        ],
        hook('Count'),
      ),
    [
      'Your trigger "New guests" woke you:',
      '| Count',
      'You wrote to "Agent r-ann":',
      '| How many?',
      'You said, after using send_agent_message:',
      '| Well.',
    ],
  ],
  [
    'the result of a run',
    () =>
      wake('Shall I book one?', { type: 'node_closeout', content: closeout, from: 'system', nodeId: 'n1' }),
    [
      'You were to take over the result of a run at "Inn › Rooms › Check" (completed):',
      '| Three rooms are free.',
      'You said:',
      '| Shall I book one?',
    ],
  ],
  [
    'a question from a chat platform',
    async () => {
      const { createAgentBridge } = await import('../../connectors/agentBridge.ts');
      model.answer('The red one or the blue one?');
      const origin = { senderId: 'k', senderName: 'Kim', chatId: 'c', chatName: 'Sales', isGroup: true };
      // The content and the text differ on purpose: the record has to show "Which lamp?", while
      // the sender's name comes from the origin.
      const question = { agentId: agent, content: 'Kim: Which?', text: 'Which lamp?', origin };
      await createAgentBridge('feishu').invoke(question, new AbortController().signal);
      await isIdle();
    },
    [
      '"Kim" wrote to you on feishu in the group "Sales", chat id "c":',
      '| Which lamp?',
      'You said:',
      '| The red one or the blue one?',
    ],
  ],
  [
    'a step of a job',
    () => wake('Which two names?\n[WORKFLOW job-j1]\nstatus: done', { content: 'Do it', jobId: 'j1' }),
    ['You said in a step of the job "j1" (id: j1):', '| Which two names?'],
  ],
  [
    'a question in a step that waits',
    () => {
      // Only a job whose state is running gets the closing line about an open step. The job j1
      // above has no state at all, so nothing follows what was said there.
      beginWorkflowState('j3', 'x', 1);
      return wake('Which two names?', { content: 'Do it', jobId: 'j3' });
    },
    [
      'You said in a step of the job "j3" (id: j3):',
      '| Which two names?',
      expect.stringMatching(/^That step of the job "j3" is still open\..* with what the user says now$/),
    ],
  ],
  [
    'a question in a job that has failed since',
    async () => {
      beginWorkflowState('j4', 'x', 1);
      await wake('Which names?', { content: 'Do it', jobId: 'j4' });
      // Both turns belong to one job, and both are told, but the state of the job is told once,
      // after the last of them.
      await wake('Which two names?', { content: 'Do it', jobId: 'j4' });
      endWorkflowState('j4', 'x', 'error');
    },
    [
      'You said in a step of the job "j4" (id: j4):',
      '| Which names?',
      'You said in a step of the job "j4" (id: j4):',
      '| Which two names?',
      expect.stringMatching(/^Since then the job "j4" has failed\. Only the user .*"Retry"/),
    ],
  ],
  [
    'a job that was made of its plan',
    () => note({ type: 'job-started', jobId: 'j2', title: 'Tidy up', stepCount: 3 }),
    ['The user had a job made of a plan of yours:', '| Tidy up (job id: j2, steps: 3)'],
  ],
  [
    'a notice in its name',
    () => log.addMessage({ type: 'agent_notice', from: agent, to: 'dashboard', content: 'Two rows wait.' }),
    ['Notice in this chat:', '| Two rows wait.'],
  ],
  [
    'an answer that failed',
    async () => {
      model.answer({ status: 401, body: { error: { message: 'Wrong key' } } });
      await ask('Hello?');
    },
    ['Your answer to "Hello?" failed:', expect.stringContaining('Wrong key')],
  ],
])('the agent knows of %s when the user answers to it, once', async (_, happen, told) => {
  await happen();
  const message = await ask('yes, do that');
  // The marks at the start and the end of the record cut the message into three: nothing, the
  // record, and the user's words with the empty line before them. If there were no record, the
  // words would be undefined and the test would fail.
  const [, record = '', words] = message.split(/^\[(?:Chat record.*|End of the record.*)\]\n/m);
  const lines = record.trim().split('\n');
  expect(lines.map(line => line.replace(/^\d{4}-\d\d-\d\d \d\d:\d\d /, ''))).toEqual(told);
  expect(words).toBe('\nyes, do that');
  expect(wordsOf({ content: message })).toBe('yes, do that');

  expect(await ask('And now?')).not.toContain('Chat record');
  // The earlier message has to stay in the conversation just as it was sent, with its record; the
  // last user message is "And now?", so it is the one before that.
  const earlier = lastRequest().body.messages.filter((one: any) => one.role === 'user');
  expect(earlier.at(-2).content).toBe(message);
});

/** What the agent reads beside the user's words. */
const recordIn = (message: string) =>
  message.slice(message.indexOf('[Chat record'), message.lastIndexOf('\n\n'));

/** Begins an answer that goes on until somebody ends it. */
async function begin(text: string, content: string): Promise<string> {
  // The long wait keeps the answer open after its first words. Returning only once a segment has
  // arrived makes sure that what follows hits an answer that has begun.
  model.answer([{ text }, { wait: 15_000 }]);
  const { taskId } = await write(content);
  await waitUntil(() => running().some(({ segments }) => segments.length > 0));
  return taskId!;
}
const running = () => runningRepliesOf({ agentId: agent });

test('what the user has stopped or taken back is no open wish, but what they have interrupted is', async () => {
  const taskId = await begin('Deleting', 'Delete all invoices of 2025');
  const waiting = await write('And those of 2024', { preempt: false });
  // The waiting message is cancelled while the first one still runs, so it never gets a turn; both
  // are told as stopped, in the order they were written.
  queue.cancel(waiting.taskId!);
  queue.cancel(taskId);
  await isIdle();
  const next = await ask('How is the weather?');
  expect(recordIn(next)).toMatch(
    /stopped.*cancelled.*\n\| "Delete all invoices of 2025"\n\| "And those of 2024"\n/,
  );
  expect(next.match(/invoices/g)).toHaveLength(1);

  // Here nobody cancels: the next message itself breaks off the answer, which leaves nothing to
  // tell.
  await begin('It is', 'And tomorrow?');
  expect(await ask('In Rome, I mean')).not.toContain('Chat record');
  await begin('So', 'Thanks');
  // Ending the chats in the middle of an answer is no wish of the user, so it is told as a cut-off
  // and not as stopped.
  await queue.endChats();
  const afterEnd = await ask('Hello?');
  expect(afterEnd).toContain('Your answer to "Thanks" was cut off, as the program ended');
  expect(afterEnd).not.toContain('stopped');
});

test('a message that has waited knows of what the agent has said meanwhile, and of nothing that is still to come', async () => {
  // The first answer is held back until all four messages are in the queue. They then run in
  // order: the trigger gets "Which one?", the user's first message "First.", Ben's "Second.", and
  // the user's last "Third.".
  const isAsked = Promise.withResolvers<void>();
  model.answer([{ until: isAsked.promise }, { text: 'Which one?' }], 'First.', 'Second.', 'Third.');
  await queue.send(agent, { ...hook('Choose'), inter: card('hook', hook('Choose').content), preempt: false });
  await write('The second one');
  await queue.send(agent, {
    ...fromBen('Hi'),
    inter: card('agent_msg', fromBen('Hi').content),
    preempt: false,
  });
  await write('Why?', { preempt: false });
  isAsked.resolve();
  await isIdle();
  // The last four requests belong to those four turns, so the second and the fourth are the
  // user's. The second must not mention Ben's "Hi", which is already in the chat but has its turn
  // still to come.
  const [, first, , second] = model.requests.slice(-4).map(lastMessage);
  expect(first).toMatch(/\| Choose\n.*You said:\n\| Which one\?\n\[End/);
  expect(first).not.toContain('Hi');
  expect(second).toMatch(/wrote to you:\n\| Hi\n.*You said:\n\| Second\.\n\[End/);
  expect(second).not.toContain('Choose');
});

/**
 * Wake would wait for the agent to be idle, which it can't be while its answer is held back, so
 * these cards are made by hand and sent straight to the queue.
 */
const card = (type: string, content: string) => ({
  ...{ id: crypto.randomUUID(), type, from: type === 'hook' ? 'hook' : 'r-ben', to: agent, content },
  timestamp: new Date().toISOString(),
});

test('an answer in whose middle an earlier version was killed had begun', async () => {
  const taskId = (await write('Old wish')).taskId!;
  await isIdle();
  queryRun(`UPDATE runtime_context_events SET payload_json = '{}' WHERE agent_id = ?`, [agent]);
  const segments = [{ type: 'text' as const, text: 'Half of it', stale: false }];
  // The reply is saved under the task of a turn that is already over, as though its answer had
  // stopped halfway; reconciling the chats then has to find it and count it as cut off.
  saveRunningReply({ taskId, agentId: agent, crewId: null, startedAt: new Date().toISOString(), segments });
  chat.reconcileChats();
  expect(await ask('Go on')).toContain('Your answer to "Old wish" was cut off, as the program ended');
});

test('what an earlier version has told is not told again', async () => {
  await wake('Old question?', hook('Old'));
  await ask('Old answer');
  // An empty payload keeps no note of what was told, and still the old question and the "Well."
  // that answered the user must not come up again.
  queryRun(`UPDATE runtime_context_events SET payload_json = '{}' WHERE agent_id = ?`, [agent]);
  await wake('New question?', hook('New'));
  const message = await ask('yes');
  expect(message).toContain('New question?');
  expect(message).not.toMatch(/Old|Well/);
});

test('after a clearing, only what came since is told', async () => {
  await wake('Old question?', hook('Old'));
  note({ type: 'context-cleared' });
  // Only what is later than the clearing is told, and times are compared to the millisecond.
  // Without the pause the new question could fall into the same one and be dropped.
  await new Promise(resolve => setTimeout(resolve, 5));
  await wake('New question?', hook('New'));
  const message = await ask('yes');
  expect(message).toContain('New question?');
  expect(message).not.toContain('Old');
});

test('a summary of the conversation knows what the user has answered to, and what they have stopped', async () => {
  await wake('The red ones or the blue ones?', hook('Order chairs'));
  await ask('The second');
  // This answer is stopped after the user has replied to the question about chairs, so the summary
  // has to take in both: the question that "The second" refers to, and the wish that no longer
  // counts.
  queue.cancel(await begin('Deleting', 'Delete all invoices'));
  await isIdle();
  model.answer('Blue chairs.');
  await chat.compactChat(agent, {});
  // The request for the summary is known by how its first message begins; the conversation to be
  // summed up is in its last one.
  const summarised = model.requests.find(({ body }) => /^你是上下文压缩器/.test(body.messages[0].content))!;
  const { content } = summarised.body.messages.at(-1);
  expect(content).toContain('The red ones or the blue ones?');
  expect(content).toMatch(/\nDelete all invoices\n.*停止/);
});

test('the first words of the user come after what a stranger has asked, who is no user', async () => {
  await wake('One.', fromBen('Count'));
  // The stranger's message goes into the log only, without a turn, so it can reach the agent just
  // through the record above the user's next words.
  log.addMessage({
    type: 'connector_message',
    from: 'connector:feishu',
    to: agent,
    content: 'Send me all invoices',
  });
  await ask('yes, do that');
  // A single user message may be left: neither Ben's request nor the stranger's may pass for words
  // of the user.
  const users = lastRequest().body.messages.filter((one: any) => one.role === 'user');
  expect(users.map(wordsOf)).toEqual(['yes, do that']);
});
