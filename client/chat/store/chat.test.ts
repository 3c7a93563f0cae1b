// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { nextTick } from 'vue';
import type { ProgressData } from '../../../server/shared/records/chat.ts';
import { PATIENCE } from '../../../testing/patience.ts';
import { getContextResetAt } from '../../shared/contextResets.ts';
import { setClientLocale } from '../../shared/i18n.ts';
import { sseBus } from '../../shared/live/liveEvents.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { useSettingsStore } from '../../shared/stores/settings/index.ts';
import { useChatStore } from './index.ts';

type Handlers = Record<string, (data: unknown) => void>;
/**
 * An object is the answer to each request; a function is asked anew every time, and may return a
 * Response of its own to stand for a failure.
 */
type Answer = object | ((request: { path: string; body: any }) => unknown);

/**
 * The handlers that the store hands to the event bus. Tests call them in place of the backend, so
 * an event is heard at once and in the order written.
 */
let live: Handlers;
let reconnect: () => unknown;
/** What the backend answers, by the beginning of the path. */
let answers: Record<string, Answer>;

// Storage is emptied only here, between tests. A test that makes a new Pinia on the way therefore
// plays a reload: the store is new, what was stored is still there.
beforeEach(() => {
  localStorage.clear();
  sessionStorage.clear();
  answers = {
    '/api/messages/history': {},
    '/api/messages/by-task': { message: null },
    '/api/crewai/chat/': {},
  };
  vi.stubGlobal('matchMedia', () => new EventTarget());
  vi.stubGlobal('fetch', async (path: string, { body }: RequestInit) => {
    // The longest beginning that fits wins, so a test can answer
    // "/api/messages/history?agentId=CrewAI%3Amax" while all other histories keep the general
    // answer.
    const [known = ''] = Object.keys(answers)
      .filter(start => path.startsWith(start))
      .sort((a, b) => b.length - a.length);
    const answer = answers[known];
    const request = { path, body: body && JSON.parse(String(body)) };
    // A function runs while the request is still open. Events that it reports reach the store
    // before the answer does, which several tests rely on.
    const told = await (typeof answer === 'function' ? answer(request) : answer);
    // Where nothing fits, told is undefined, which can't be made JSON: the request fails instead
    // of getting an empty answer.
    return told instanceof Response ? told : Response.json(told);
  });
  // Keeps what the store passes in and opens no connection; the function returned stands for the
  // one that ends the following.
  vi.spyOn(sseBus, 'follow').mockImplementation((handlers, { onReconnected = () => {} } = {}) => {
    live = handlers as Handlers;
    reconnect = onReconnected;
    return () => {};
  });
  setActivePinia(createPinia());
  setClientLocale('en-US');
});

/**
 * The agents are set after the store has begun to listen, and the tick lets its watchers make a
 * conversation for each. The one returned is that of iris, the first agent, unless storage names
 * another.
 */
async function openChat() {
  const chat = useChatStore();
  chat.connectSSE();
  useBoardStore().agents = ['iris', 'max'].map(id => agent(id));
  await nextTick();
  return { chat, session: chat.activeSession! };
}

// A crew that exists no more gives way to the first agent's conversation.
test.each([
  ['p2p-CrewAI:max', 'p2p-CrewAI:max'],
  ['crew-desk', 'crew-desk'],
  ['crew-gone', 'p2p-CrewAI:iris'],
])('the conversation %s is open after a reload, whatever is read first', async (left, shown) => {
  const readAgents = () => {
    useBoardStore().agents = ['iris', 'max'].map(id => agent(id));
  };
  const readCrews = () => {
    useSettingsStore().crews = [{ id: 'desk', name: 'Desk', agentIds: ['iris'] }] as any;
  };
  // Agents and crews come from separate requests, so either may be first. The remembered
  // conversation must survive a moment in which only the other kind is known.
  for (const reads of [
    [readAgents, readCrews],
    [readCrews, readAgents],
  ]) {
    // Has to be there before the store is made, and is written anew for the second order, so that
    // the first can't influence it.
    sessionStorage.setItem('vantrel.openChat', left);
    setActivePinia(createPinia());
    const chat = useChatStore();
    for (const read of reads) {
      read();
      await nextTick();
    }
    // Asked only after both reads, as in between the wanted conversation may not exist yet.
    expect(chat.activeSession?.id).toBe(shown);
  }
});

/**
 * The name is the id in capitals, so "IRIS" in an expected text shows that the name was taken from
 * the board.
 */
const agent = (id: string, status = 'idle') => ({
  id: `CrewAI:${id}`,
  name: id.toUpperCase(),
  role: '',
  status,
  connected: true,
  adapter: 'CrewAI',
  department: '',
});

/**
 * Without a third argument the event belongs to task-1 of iris, outside any crew. Calls with the
 * same task id are about the same reply, so a test that needs a second one must name its task.
 */
function report<Type extends keyof ProgressData | 'delta' | 'segments'>(
  type: Type,
  data: object = {},
  {
    taskId = 'task-1',
    agentId = 'iris',
    crewId = null as string | null,
    appId = undefined as string | undefined,
    timestamp = '',
  } = {},
) {
  live.agent_progress?.({ taskId, agentId, crewId, appId, type, data, timestamp });
}

const text = (words: string) => ({ type: 'text', text: words, stale: false });
/**
 * One line for each message, with its sender, in the order shown; a message too many or in the
 * wrong place fails the comparison.
 */
const texts = ({ messages }: { messages: { sender: string; text: string }[] }) =>
  messages.map(message => `${message.sender}: ${message.text}`);

describe('a reply', () => {
  test('is one, in whatever order its events come, and ends once', async () => {
    const { chat, session } = await openChat();
    // Another conversation is opened, or the reply would be read at once and not counted.
    chat.selectSession('p2p-CrewAI:max');
    report('delta', { text: 'Hel', agentName: 'Iris' });
    report('agent_status', { status: 'busy' });
    report('segments', { segments: [text('Hello')] });
    // The empty response must not wipe out "Hello", the second end must not count as another
    // unread reply, and the late words must not open the reply again.
    report('complete', { response: '', durationMs: 5 });
    report('complete', { response: '' });
    report('delta', { text: 'Hello, late' });
    expect(texts(session)).toEqual(['Iris: Hello']);
    expect(session).toMatchObject({ unreadCount: 1, isTyping: false });
  });

  test('that is unread stays so after a reload, until its conversation is opened', async () => {
    // Only the Pinia is new; both storages are kept, as they would be in a browser.
    const reload = async () => {
      setActivePinia(createPinia());
      return openChat();
    };
    const { chat: first, session } = await openChat();
    first.selectSession('p2p-CrewAI:max');
    session.unreadCount = 2;
    // Gives the watchers their turn to store the count before the store is replaced.
    await nextTick();
    const { chat } = await reload();
    expect(chat.totalUnread).toBe(2);
    chat.selectSession(session.id);
    await nextTick();
    expect((await reload()).chat.totalUnread).toBe(0);
  });

  test('that was read in another window is not unread in one that hears of it late', async () => {
    const hear = (taskId: string, timestamp: string) =>
      report('complete', { response: 'Hello' }, { taskId, timestamp });
    const now = new Date().toISOString();
    answers['/api/messages/by-task'] = { message: { type: 'chat', from_agent: 'iris', content: 'Hello' } };
    await openChat();
    hear('task-1', now);
    // The first window had the conversation of iris open and so has read the reply. The second
    // hears of the same event only after it has turned to max, and must go by when it was read,
    // not by what it has open.
    setActivePinia(createPinia());
    const { chat } = await openChat();
    chat.selectSession('p2p-CrewAI:max');
    hear('task-1', now);
    expect(chat.totalUnread).toBe(0);
    // One millisecond ahead puts the reply after every reading so far, even one in this very
    // millisecond.
    hear('task-2', new Date(Date.now() + 1).toISOString());
    expect(chat.totalUnread).toBe(1);
  });

  test('is unread while the window is hidden, and so is what an agent notifies the user of', async () => {
    let isHidden = true;
    const get = () => (isHidden ? 'hidden' : 'visible');
    // Put on the document itself, it hides the getter that jsdom inherits. It has to be
    // configurable, or the test could not delete it at the end and later tests would see it.
    Object.defineProperty(document, 'visibilityState', { configurable: true, get });
    const show = async (isShown: boolean) => {
      isHidden = !isShown;
      document.dispatchEvent(new Event('visibilitychange'));
      await nextTick();
    };
    const hear = (id: string, type: string, from = 'system', more: object = {}) =>
      live.agent_message!({ id, type, from, to: 'dashboard', content: 'Call Bob', ...more });
    const { chat, session } = await openChat();
    await show(false);
    hear('a', 'chat', 'iris');
    hear('b', 'agent_notice', 'system', { agentId: 'iris', content: '【Iris】Call Bob' });
    // What the workbench itself notes of a batch, for example, the user has heard of already.
    hear('d', 'agent_notice');
    hear('c', 'workflow_completed');
    // One for the words of iris in her conversation, and one more in total for the notice that
    // names an agent. The notice without an agentId and the finished workflow count for nothing.
    expect([session.unreadCount, chat.totalUnread]).toEqual([1, 2]);
    expect(chat.sessions.find(({ type }) => type === 'system')?.messages[0]?.text).toBe('[Iris] Call Bob');
    await show(true);
    // Showing the window reads just the conversation that is open; the notice waits in another
    // one, also after the reload, until that is opened.
    expect([session.unreadCount, chat.totalUnread]).toEqual([0, 1]);
    setActivePinia(createPinia());
    const { chat: reloaded } = await openChat();
    expect(reloaded.totalUnread).toBe(1);
    reloaded.selectSession('system-notifications');
    expect(reloaded.totalUnread).toBe(0);
    Reflect.deleteProperty(document, 'visibilityState');
  });

  // Events that carry an appId leave no trace in the conversation of the same agent: no message,
  // no typing, no count.
  test('to the page of an app is not for the user', async () => {
    const { session } = await openChat();
    report('agent_status', { status: 'busy' }, { appId: 'app' });
    report('delta', { text: 'Hello', agentName: 'Iris' }, { appId: 'app' });
    expect(session).toMatchObject({ messages: [], isTyping: false, unreadCount: 0 });
  });

  // The first task had only announced itself, so its empty reply goes and the error remains. The
  // second had written "Half", which stays above its error. An empty reason is replaced by words
  // for an unknown one.
  test('that fails keeps what was written, and disappears when that was nothing', async () => {
    const { session } = await openChat();
    report('agent_status', { status: 'busy' });
    report('error', { message: 'No model' });
    report('delta', { text: 'Half' }, { taskId: 'task-2' });
    report('error', { message: '' }, { taskId: 'task-2' });
    expect(texts(session)).toEqual([
      'system: Agent execution error: No model',
      'IRIS: Half',
      'system: Agent execution error: Unknown error',
    ]);
  });

  // A known code chooses the words, with its details filled in, and for a missing model also an
  // action. An unknown code falls back on the backend's own message, here a Chinese one.
  test.each([
    [{ code: 'NO_MODEL' }, 'No model is set up yet.', 'add-model'],
    [{ code: 'WINDOW_FULL', details: { limit: 8000 } }, '(about 8000 tokens)', undefined],
    [{ code: 'REVIEW_FAILED', details: { reason: '401 no key' } }, 'done nothing: 401 no key', undefined],
    [{ code: 'UNHEARD_OF' }, 'Agent execution error: 出错', undefined],
  ])('that fails with %j says so in the language of the page, live and later', async (name, said, action) => {
    const row = { type: 'chat', from_agent: 'iris', task_id: 'task-2', timestamp: '2026-01-01 10:00:00' };
    // The stored form of the same failure that the live event carries at its top level; both have
    // to lead to the same words.
    const details_json = JSON.stringify({ end: 'error', failure: name });
    answers['/api/messages/history?agentId=CrewAI%3Amax'] = {
      messages: [{ ...row, id: 'r1', from_agent: 'max', content: '出错', details_json }],
    };
    const { chat, session } = await openChat();
    report('error', { message: '出错', ...name });
    chat.selectSession('p2p-CrewAI:max');
    const stored = chat.activeSession!;
    await vi.waitFor(() => expect(stored.messages).toHaveLength(1), PATIENCE);
    // The row is there already when the event for its task comes, so it must not become a second
    // message.
    report('error', { message: '出错', ...name }, { taskId: 'task-2', agentId: 'max' });
    expect(stored.messages).toHaveLength(1);
    for (const [message] of [session.messages, stored.messages]) {
      expect(message).toMatchObject({ sender: 'system', text: expect.stringContaining(said) });
      expect(message?.action).toBe(action);
    }
  });

  test('becomes what was stored of it, which never is the card that woke the agent', async () => {
    // While timers are faked, waitFor moves them on at each of its attempts, so the waits between
    // the store's questions take no real time.
    vi.useFakeTimers();
    const { session } = await openChat();
    const rows = [
      { type: 'agent_msg', from_agent: 'iris', content: 'Wake up' },
      { type: 'chat', from_agent: 'max', content: 'Another agent' },
      { type: 'chat', from_agent: 'iris', content: 'Stored', timestamp: '2026-01-01 10:00:00' },
    ];
    // Each question gets the next row. The first is a card and the second comes from another
    // agent, so neither may replace the reply; only the third fits, and "Streamed" stays until
    // then.
    answers['/api/messages/by-task'] = () => ({ message: rows.shift() });
    report('complete', { response: 'Streamed' });
    await vi.waitFor(() => expect(texts(session)).toEqual(['IRIS: Stored']), PATIENCE);
    vi.useRealTimers();
  });

  test('shows the sub-agents that are at work', async () => {
    const { session } = await openChat();
    // The id tells the sub-agents apart, so a later status changes the entry that the first one
    // made.
    const subagent = (id: string, status: string, more = {}) =>
      report('subagent_progress', { id, status, ...more });
    subagent('a', 'running', { name: 'A' });
    subagent('b', 'running', { name: 'B' });
    subagent('a', 'completed');
    subagent('wait-1', 'waiting', { count: 1 });
    const [reply] = session.messages;
    // What has completed leaves the map, and an entry that waits is counted on its own instead of
    // being listed as a sub-agent.
    expect([...reply!.subagents!.keys()]).toEqual(['b']);
    expect(reply!.awaitedSubagents).toBe(1);
    subagent('wait-1', 'joined');
    // Joining ends the wait and clears the map as well, although no completion was reported for b.
    expect(reply).toMatchObject({ subagents: new Map(), awaitedSubagents: undefined });
  });
});

describe('a message', () => {
  // The store does not listen to events here, so the status in the list of agents is all that can
  // change the typing.
  test('whose turn ends while the list of agents is read leaves nobody busy', async () => {
    const chat = useChatStore();
    const board = useBoardStore();
    board.agents = [agent('iris', 'busy')];
    await nextTick();
    expect(chat.activeSession?.isTyping).toBe(true);
    board.agents[0]!.status = 'idle';
    await nextTick();
    expect(chat.activeSession?.isTyping).toBe(false);
  });

  test('whose turn ends before it is answered leaves nobody busy', async () => {
    const { chat, session } = await openChat();
    // The turn ends inside the request, before the store has learnt its task id. An answer that
    // then set the id would leave the chat waiting for an end that has already come.
    answers['/api/message/send'] = () => {
      report('complete', { response: 'Done' });
      return { success: true, taskId: 'task-1', messageId: 'm1' };
    };
    // The blanks and the line break around the text are cut off, as the comparison below shows.
    await chat.sendMessage(session, ' Go \n');
    expect(session).toMatchObject({ taskId: null, isTyping: false });
    expect(texts(session)).toEqual(['user: Go', 'IRIS: Done']);
  });

  test('that waits keeps the chat busy when the turn before it ends', async () => {
    const { chat, session } = await openChat();
    answers['/api/message/send'] = { taskId: 'task-2', messageId: 'm2' };
    report('delta', { text: 'First' });
    // Without preempt the message queues behind task-1, so two turns are open at once, and the end
    // of the first must not be taken for the end of both.
    await chat.sendMessage(session, 'Next', { preempt: false });
    report('complete', { response: 'First' });
    expect(session.isTyping).toBe(true);
    // Once the waiting turn is given up too, nothing is left to be busy with.
    report('cancelled', {}, { taskId: 'task-2' });
    expect(session.isTyping).toBe(false);
  });

  test('is cancelled while it is sent, and so is a reply to it', async () => {
    const { chat, session } = await openChat();
    // Holds back the backend's answer, so that the cancelling falls into the time when no task id
    // is known.
    const accepted = Promise.withResolvers<object>();
    const stop = vi.fn(() => ({}));
    answers['/api/message/send'] = () => accepted.promise;
    answers['/api/crewai/chat/cancel/one'] = stop;
    const sent = chat.sendMessage(session, 'One');
    await chat.cancelSend(session);
    accepted.resolve({ taskId: 'one', messageId: 'm1' });
    await sent;
    // The task could be stopped only after its id had come: the wish to cancel outlives the
    // request, and is carried out once.
    expect(stop).toHaveBeenCalledOnce();
    report('delta', { text: 'Two' });
    await chat.cancelSend(session);
    // Words already on their way still complete the text, but must not set the cancelled reply
    // streaming again.
    report('delta', { text: 'Two, still on its way' });
    expect(session.messages).toMatchObject([
      { text: 'One', state: 'dropped' },
      { text: 'Two, still on its way', end: 'cancelled', isStreaming: false },
    ]);
  });

  test('stays answered when something else is cancelled', async () => {
    const { chat, session } = await openChat();
    answers['/api/message/send'] = { taskId: 'task-1' };
    await chat.sendMessage(session, 'One');
    report('complete', { response: 'First' });
    // Stands for another request under way. Cancelling takes hold of that one, and a message whose
    // reply is there must not be marked as dropped for it.
    session.request = new AbortController();
    await chat.cancelSend(session);
    expect(texts(session)).toEqual(['user: One', 'IRIS: First']);
    expect(session.messages[0]!.state).not.toBe('dropped');
  });

  test('is cancelled without the job that the agent works on', async () => {
    const { chat, session } = await openChat();
    const cancelled: string[] = [];
    // This beginning covers the cancelling of any task, so one for the job would be noted too and
    // fail the comparison.
    answers['/api/crewai/chat/cancel'] = ({ path }) => {
      cancelled.push(path.split('/').at(-1)!);
      return {};
    };
    // The workflowJobId is what sets this turn apart as work on a job. Its reply stays streaming
    // at the end, while the question alone is dropped.
    const work = { taskId: 'job', agentId: 'iris', crewId: null, timestamp: '', workflowJobId: 'job-1' };
    live.agent_progress?.({ ...work, type: 'agent_status', data: { status: 'busy' } });
    answers['/api/message/send'] = { taskId: 'task-1', messageId: 'm1' };
    await chat.sendMessage(session, 'Are you there?');
    await chat.cancelSend(session);
    expect(cancelled).toEqual(['task-1']);
    expect(session.messages).toMatchObject([
      { jobId: 'job-1', isStreaming: true },
      { text: 'Are you there?', state: 'dropped' },
    ]);
  });

  // The text is one character over the limit, then the agent is not connected, then the backend
  // refuses. Each time the user is told why.
  test.each([
    ['x'.repeat(10_001), true, 'Failed to send: A message can have 10,000 characters'],
    ['Hello', false, 'Failed to send: Agent is offline'],
    ['Hello', true, 'Failed to send: The disk is full'],
  ])('that can not be sent leaves the chat again, and says why (%#)', async (text, connected, reason) => {
    const { chat, session } = await openChat();
    answers['/api/message/send'] = () => Response.json({ code: 'DISK_FULL' }, { status: 500 });
    useBoardStore().agents[0]!.connected = connected;
    session.files = [{ path: '/a.png', name: 'a.png', isImage: true }];
    expect(await chat.sendMessage(session, text)).toBe(false);
    // The message is taken out again but its file stays with the conversation, so that the user
    // can try once more without choosing it anew.
    expect(session).toMatchObject({ messages: [], isTyping: false, files: [{ name: 'a.png' }] });
    expect(session.refusal).toContain(reason);
  });

  test('waits for its turn, or is given up before it', async () => {
    const { chat, session } = await openChat();
    let sent = 0;
    // Counts the tasks, so "One" has task-1, "Two" task-2 and "Three" task-3.
    answers['/api/message/send'] = () => ({ taskId: `task-${++sent}`, messageId: `m${sent}` });
    for (const text of ['One', 'Two', 'Three']) await chat.sendMessage(session, text, { preempt: false });
    const states = () => session.messages.map(({ state }) => state);
    report('agent_status', { status: 'busy' });
    // Only the first three are looked at, since the reply to "One" joins the list as well. The
    // start of a task ends the waiting of its own message and of no other.
    expect(states().slice(0, 3)).toEqual([undefined, 'waiting', 'waiting']);
    report('complete', { response: 'Done' });
    report('cancelled', { message: 'Task cancelled by user' }, { taskId: 'task-2' });
    // The end of the first turn and the cancelling of the second leave the third in the queue: its
    // own task has neither begun nor ended.
    expect(states().slice(0, 3)).toEqual([undefined, 'dropped', 'waiting']);
  });

  test('from another window shows up here without a question to the backend, and one from here only once', async () => {
    const { chat, session } = await openChat();
    await vi.waitFor(() => expect(session.isHistoryLoaded).toBe(true), PATIENCE);
    // From here on each request fails, so the message can only come from the event itself. That is
    // why the history had to be loaded first.
    answers = {};
    const timestamp = new Date().toISOString();
    const details = { text: 'From there', taskId: 'task-0', state: 'waiting' };
    const said = { type: 'chat', from: 'dashboard', to: 'CrewAI:iris', timestamp };
    // The content is the prompt that the agent got; what the user wrote is in the details, and
    // that is shown.
    live.log?.({ ...said, id: 'm1', content: 'Prompt for it', details });
    await vi.waitFor(() => expect(texts(session)).toEqual(['user: From there']), PATIENCE);
    // The message is known by its task id, which came with the details, so the start of the turn
    // ends its waiting here too.
    report('agent_status', { status: 'busy' }, { taskId: 'task-0' });
    expect(session.messages[0]).toMatchObject({ id: 'm1', state: undefined });
    report('cancelled', {}, { taskId: 'task-0' });

    // The log speaks of m2 before the answer tells the sender that this is its id. The two must
    // still become one message.
    answers['/api/message/send'] = () => {
      live.log?.({ ...said, id: 'm2', content: 'From here' });
      return { taskId: 'task-1', messageId: 'm2' };
    };
    await chat.sendMessage(session, 'From here');
    expect(texts(session)).toEqual(['user: From there', 'user: From here']);
  });

  test('shows its quote and its files as the user knows them, also when nothing but the text was kept', async () => {
    // Nothing but the prompt is left of m1, so its quote, its words and its file are taken out of
    // the text. The marks at the beginning of the quoted lines go, the empty line between them
    // stays, and the file is named after the end of its path.
    const content = '【引用 Ada 的消息】\n> One\n> \n> Two\n\nWhy? [已上传文件: /up/17-1.pdf]';
    const details = { text: 'See', attachments: [{ path: '/up/2.png', name: 'shot.png', isImage: true }] };
    const row = { type: 'chat', from_agent: 'dashboard', timestamp: '2026-01-01 10:00:00' };
    answers['/api/messages/history?agentId=CrewAI%3Airis'] = {
      messages: [
        { ...row, id: 'm1', content },
        { ...row, id: 'm2', content: 'See [已上传文件: /up/2.png]', details_json: JSON.stringify(details) },
      ],
    };
    const { session } = await openChat();
    await vi.waitFor(() => expect(session.messages).toHaveLength(2), PATIENCE);
    expect(session.messages).toMatchObject([
      { text: 'Why?', quote: { senderName: 'Ada', text: 'One\n\nTwo' }, attachments: [{ name: '17-1.pdf' }] },
      details,
    ]);
  });
});

describe('a crew', () => {
  // The crew reports under its own id in place of an agent's; a member's words come with the id of
  // the member but the task of the run. All speakers thus share one task id, and only the agent
  // tells their replies apart.
  const run = { agentId: 'crew-1', crewId: 'crew-1', taskId: 'run' };
  const as = (agentId: string) => ({ ...run, agentId });
  const speech = { output: 'Two, and', isManagerResponse: true };

  async function openCrew() {
    const { chat } = await openChat();
    const members = { agentIds: ['iris', 'max'], members: [] };
    // Set once the agents are known. The tick lets the store make the conversation that is looked
    // up below.
    useSettingsStore().crews = [{ id: 'crew-1', name: 'Launch', ...members } as never];
    await nextTick();
    return { chat, session: chat.sessions.find(({ type }) => type === 'crew')! };
  }

  test('has each member speak for itself, and the end of a task is not the end of its run', async () => {
    const { session } = await openCrew();
    report('crew_started', { crewName: 'Launch' }, run);
    report('agent_status', { status: 'busy', agentId: 'iris' }, run);
    // Only the first line of the description is put into the note.
    report('crew_step_started', { agentId: 'iris', taskDescription: 'Names\nfor it' }, run);
    report('delta', { text: 'One' }, as('iris'));
    report('complete', { response: 'One.', stepIndex: 0 }, as('iris'));
    // Without isManagerResponse this is a note about the task: the output, which iris has said
    // already, is not shown again.
    report('crew_step_completed', { agentId: 'iris', stepTitle: 'Names', output: 'One.' }, run);
    report('delta', { text: 'Two' }, as('max'));
    // With isManagerResponse the output is the member's whole speech and replaces the part that
    // was streamed.
    report('crew_step_completed', { agentId: 'max', ...speech }, run);
    report('delta', { text: 'Three' }, as('max'));
    // A silent one ends the speech but leaves its text as it was, so "Three" is not replaced by
    // the output.
    report('crew_step_completed', { agentId: 'max', ...speech, silent: true }, run);
    report('crew_completed', {}, run);
    // After the end of the run its task takes no more words, and none of the members may be left
    // streaming.
    report('delta', { text: 'Late' }, as('max'));
    expect(texts(session)).toEqual([
      'system: [Crew] "Launch" started',
      'system: [IRIS] Started task: Names',
      'IRIS: One.',
      'system: [IRIS] Completed task: Names',
      'MAX: Two, and',
      'MAX: Three',
      'system: [Crew] Execution completed',
    ]);
    expect(session.messages.some(message => message.isStreaming)).toBe(false);
  });

  test.each([
    ['interrupted', 'Interrupted by the user'],
    ['cut-off', 'Cut off, as the workbench was closed'],
  ] as const)('says who kept a member from its first word: %s', async (end, reason) => {
    const { session } = await openCrew();
    // No word came before the end, so there is no reply to mark: a note of the system names the
    // member and the reason, and no empty reply is shown.
    report('crew_step_completed', { agentId: 'iris', isManagerResponse: true, output: '', end }, run);
    expect(texts(session)).toEqual([`system: [IRIS] ${reason}`]);
  });

  test('shows once what a member says twice, whichever part the page hears late', async () => {
    const note = { agentId: 'iris', stepTitle: 'Names' };
    // Eight events: the start, then for each of two speeches its words, its end and the note on
    // the task, and at last the end of the run. Without a sender as its third part an event is one
    // that is only streamed and not stored.
    const story = [
      ['crew_started', { crewName: 'Launch' }, 'system'],
      ...['One', 'Two'].flatMap(output => [
        ['segments', { segments: [text(output)] }],
        ['crew_step_completed', { agentId: 'iris', output, isManagerResponse: true }, 'iris'],
        ['crew_step_completed', note, 'system'],
      ]),
      ['crew_completed', {}, 'system'],
    ] as [keyof ProgressData | 'segments', { output?: string }, string?][];
    // Only the clock stands still; timers stay real, so requests and ticks go on as usual. The
    // times of rows and events are then the same in every round.
    vi.useFakeTimers({ toFake: ['Date'] });
    // Puts the story just before the present: with eight events, the first is 8 ms old and the
    // last 1 ms, and a row has exactly the time of its event.
    const timeAt = (at: number) => new Date(Date.now() - story.length + at).toISOString();
    const rows = story.map(([type, { output }, from_agent], at) => ({
      ...{ id: `r${at}`, type, from_agent, content: output ?? 'Note', timestamp: timeAt(at) },
      task_id: output && 'run',
    }));
    answers['/api/messages/latest'] = {};
    // Goes through every pair of how many rows the history holds and how many events came before
    // its answer, 64 in all. Some rounds have a gap between the two, others an overlap, and
    // neither may lose or double anything.
    for (const [stored] of rows.entries()) {
      for (const [heard] of rows.entries()) {
        setActivePinia(createPinia());
        const { chat, session } = await openCrew();
        const hear = (from: number, to?: number) => {
          // The entries are numbered before they are cut, so an event keeps its own time in
          // whichever part it is heard.
          for (const [at, [type, data]] of [...story.entries()].slice(from, to))
            report(type, data, { ...as(type === 'segments' ? 'iris' : 'crew-1'), timestamp: timeAt(at) });
        };
        // The first events are heard while the history is being read, the rest after it has been
        // joined, which is the moment when doubles could arise.
        answers['/api/messages/history?crewId'] = () => {
          hear(0, heard);
          return { messages: rows.slice(0, stored).filter(row => row.from_agent), taskId: 'run' };
        };
        await chat.loadSessionHistory(session.id);
        hear(heard);
        // Sorted, so that only who speaks how often is compared: two speeches of iris, and four
        // notes for the start, the two tasks and the end.
        const senders = session.messages.map(({ sender }) => sender).sort();
        expect(senders, `${stored} stored, ${heard} heard`).toEqual([
          ...['IRIS', 'IRIS'],
          ...['system', 'system', 'system', 'system'],
        ]);
        expect(texts(session)).toEqual(expect.arrayContaining(['IRIS: One', 'IRIS: Two']));
        expect(session.isTyping).toBe(false);
      }
    }
    vi.useRealTimers();
  });

  test('notes once what a busy page hears late, also after a lost connection', async () => {
    const { session } = await openCrew();
    // The events are told twenty seconds after they happened, so the time of hearing is no help in
    // finding the rows that belong to them.
    const late = { ...run, timestamp: new Date(Date.now() - 20_000).toISOString() };
    const job = { jobId: 'j', title: 'Names', stepsCount: 2 };
    const told = [
      ['crew_started', { crewName: 'Launch' }],
      ['crew_job_created', job],
      ['crew_completed', {}],
    ] as const;
    answers['/api/jobs'] = { jobs: [{ id: 'j', title: 'Names' }] };
    for (const [type, data] of told) report(type, data, late);
    await vi.waitFor(() => expect(session.messages).toHaveLength(3), PATIENCE);
    // The rows have ids and words that the page has not seen, so a note can't be recognised by
    // either; type and time are what it has in common with its row.
    answers['/api/messages/history?crewId'] = {
      messages: told.map(([type], at) => ({
        ...{ id: `r${at}`, type, from_agent: 'system', content: 'In other words', timestamp: late.timestamp },
      })),
    };
    await reconnect();
    // The id of the last row shows that the history has been joined. Counting before that would
    // prove nothing, as there were three messages already.
    await vi.waitFor(() => expect(session.messages.map(({ id }) => id)).toContain('r2'), PATIENCE);
    expect(session.messages).toHaveLength(3);
  });

  test('that is stopped in the middle of a speech shows its last words once', async () => {
    const { chat, session } = await openCrew();
    report('delta', { text: 'Two' }, as('max'));
    await chat.cancelSend(session);
    // The run goes on speaking for a moment after it was stopped. The late words and the final
    // output fill the one reply that is there, and the sign that iris is busy must not begin
    // another.
    report('delta', { text: 'Two, a' }, as('max'));
    report('agent_status', { status: 'busy', agentId: 'iris' }, run);
    report('crew_step_completed', { agentId: 'max', ...speech }, run);
    expect(texts(session)).toEqual(['MAX: Two, and']);
    expect(session.isTyping).toBe(false);
  });

  test('settles when another window has stopped it, or the backend while nobody could hear it', async () => {
    const { session } = await openCrew();
    report('crew_orchestrating', { agentId: 'iris' }, run);
    // Nobody has cancelled in this window; the event alone has to end the typing and the reply.
    report('cancelled', { message: 'Task cancelled by user' }, run);
    expect(session).toMatchObject({ isTyping: false, messages: [{ isStreaming: false }] });

    const next = { ...run, taskId: 'next' };
    // The second half: this run ends without an event, and only the history read after the lost
    // connection can tell of it.
    report('delta', { text: 'One, a' }, { ...next, agentId: 'max' });
    report('crew_orchestrating', { agentId: 'iris' }, next);
    const row = { id: 'r1', timestamp: new Date().toISOString(), crew_id: 'crew-1' };
    // The stored row has the whole text and says how it ended, so it takes the place of the
    // streamed "One, a".
    const details_json = JSON.stringify({ end: 'cut-off' });
    // A question whose task has no answer in the history and is not reported as running: nobody
    // will reply to it, so it counts as dropped.
    const question = { ...row, id: 'r2', from_agent: 'dashboard', content: 'And?' };
    answers['/api/messages/history?crewId'] = {
      messages: [
        { ...row, type: 'chat', task_id: 'next', from_agent: 'max', content: 'One, and', details_json },
        { ...question, details_json: JSON.stringify({ taskId: 'last' }) },
      ],
    };
    await reconnect();
    await vi.waitFor(
      () => expect(session.messages.at(-1)).toMatchObject({ text: 'And?', state: 'dropped' }),
      PATIENCE,
    );
    expect(session.isTyping).toBe(false);
    expect(texts(session).filter(text => text.startsWith('MAX'))).toEqual(['MAX: One, and']);
    expect(session.messages.some(message => message.isStreaming)).toBe(false);
  });

  test('is stopped as soon as it has begun when the user was quicker', async () => {
    const { chat, session } = await openCrew();
    const begun = Promise.withResolvers<object>();
    const stop = vi.fn(() => ({}));
    // The id of the run is known only with this answer, so the cancelling that comes before has to
    // be remembered until then.
    answers['/api/crewai/crews/crew-1/run'] = () => begun.promise;
    answers['/api/messages'] = {};
    answers['/api/crewai/chat/cancel/run'] = stop;
    const sent = chat.sendMessage(session, 'Go');
    await chat.cancelSend(session);
    // The run already shows a sign of life before the answer is there; what this puts on the page
    // must not be left streaming.
    report('crew_orchestrating', { agentId: 'iris' }, run);
    begun.resolve({ taskId: 'run' });
    await sent;
    expect(stop).toHaveBeenCalledOnce();
    expect(session.messages.some(message => message.isStreaming) || session.isTyping).toBe(false);
  });

  test('waits for nobody any more from whom a new message has taken the word', async () => {
    const { session } = await openCrew();
    report('crew_orchestrating', { agentId: 'iris' }, run);
    // Silent, so it leaves no note of its own, and the reply of iris, who had not said a word in
    // the earlier run, goes with it: the conversation is empty.
    report('crew_started', { silent: true }, { ...run, taskId: 'next' });
    expect(session.messages).toEqual([]);
  });
});

test('a page that stays open keeps what a reload would show, and what is being read', async () => {
  const { chat, session } = await openChat();
  const other = chat.sessions.find(({ agentId }) => agentId === 'CrewAI:max')!;
  const talk = (count: number, agentId: string) => {
    for (let at = 0; at < count; at++)
      report('complete', { response: `${at}` }, { taskId: `${agentId}-${at}`, agentId });
  };
  report('delta', { text: 'Still at it' }, { taskId: 'long', agentId: 'max' });
  talk(80, 'max');
  // The newest 50 and the reply that is still being written, which is kept although it is the
  // oldest.
  expect(other.messages).toHaveLength(51);
  expect(other.messages[0]).toMatchObject({ text: 'Still at it' });
  // As long as the user has scrolled up to read, nothing is taken away, so all 80 stay.
  session.isReadUp = true;
  talk(80, 'iris');
  expect(session.messages).toHaveLength(80);
  session.isReadUp = false;
  // The cutting happens when the next reply ends: of 81 messages the newest 50 remain.
  report('complete', { response: 'Last' }, { taskId: 'last' });
  expect(session.messages).toHaveLength(50);
});

test('what is written in two windows is there after a reload', () => {
  // Each window has a store of its own, but all share the browser's storage. Saving a draft must
  // not write back an old state in which the other window's is missing.
  const openWindow = () => useChatStore(createPinia());
  const [left, right] = [openWindow(), openWindow()];
  left.setSessionInputText('p2p-iris', 'Dear Iris');
  right.setSessionInputText('p2p-max', 'Dear Max');
  // Made after both have written, so it can know the drafts from the storage alone.
  const later = openWindow();
  expect(['p2p-iris', 'p2p-max'].map(later.getSessionInputText)).toEqual(['Dear Iris', 'Dear Max']);
});

test('a notice calls the agents by their names, and says in the words of the page why a job has failed', async () => {
  const { chat } = await openChat();
  const notice = { type: 'workflow_complete', from: 'system' };
  // An id is replaced only as a whole word: "Irises" and "max-2" stay as they are. Title and
  // message are joined by a dash.
  live.agent_message?.({ ...notice, content: { title: 'iris and CrewAI:max', message: 'Irises by max-2' } });
  // A notice without content still shows its type, in brackets.
  live.agent_message?.({ ...notice, content: null });
  // The backend has written this in English. It is recognised by its form, and the name of the
  // knowledge is carried over into the words of the page.
  const message = 'Step 1 failed: Required knowledge Seeds (ref-1) returned no usable sources';
  live.agent_message?.({ ...notice, content: { message } });
  expect(texts(chat.sessions[0]!)).toEqual([
    'system: IRIS and MAX — Irises by max-2',
    'system: [workflow_complete]',
    expect.stringMatching(/^system: Step 1 failed: Nothing was found in “Seeds”, which the work must know/),
  ]);
});

describe('the history', () => {
  const row = { type: 'chat', from_agent: 'iris', task_id: 'task-1', duration_ms: 5 };
  // Ids count up from r0 and the time is the same for all; what a row says itself comes last and
  // wins over both.
  const rows = (...messages: object[]) => ({
    messages: messages.map((message, at) => ({ id: `r${at}`, timestamp: '2026-01-01 10:00:00', ...message })),
  });

  test('joins what came meanwhile, with each message once', async () => {
    const asked = Promise.withResolvers<object>();
    answers['/api/messages/history?agentId=CrewAI%3Airis'] = () => asked.promise;
    const { chat, session } = await openChat();
    // The backend gives the new message the id r1, which is also that of the second row below, so
    // the two are one message.
    answers['/api/message/send'] = { taskId: 'task-2', messageId: 'r1' };
    // Streamed for task-1 while the history is being read; the first row has the same task and
    // replaces it with the whole text.
    report('delta', { text: 'Hal' });
    await chat.sendMessage(session, 'More');
    asked.resolve(
      rows(
        { ...row, content: 'Half and half' },
        { type: 'chat', from_agent: 'dashboard', content: 'More' },
        { type: 'workflow_start', from_agent: 'system', content: 'Not here' },
        { ...row, task_id: 'task-0', content: '<think>plan</think>"Old"' },
      ),
    );
    // Three of four rows: the start of a workflow does not belong into the conversation with an
    // agent.
    await vi.waitFor(() => expect(session.messages).toHaveLength(3), PATIENCE);
    // The reply of task-0 is known only from the history and goes above what the page has already,
    // although it is the last of the rows.
    expect(texts(session)).toEqual(['IRIS: <think>plan</think>"Old"', 'IRIS: Half and half', 'user: More']);
    // The thinking is still part of the text but becomes a segment of its own, so that it can be
    // shown apart from the answer.
    expect(session.messages[0]?.segments).toMatchObject([{ type: 'reasoning', text: 'plan' }, text('"Old"')]);
    expect(session.messages[1]?.isStreaming).toBe(false);
  });

  // Without either sign the end counts as cancelled by the user. In each case the words written so
  // far are kept.
  test.each([
    [{ isCutOff: true }, 'cut-off'],
    [{ interrupted: true }, 'interrupted'],
    [{}, 'cancelled'],
  ])('that was broken off tells at once by what: %j', async (cause, end) => {
    const { session } = await openChat();
    report('delta', { text: 'Once upon' });
    report('cancelled', cause);
    expect(session.messages).toMatchObject([{ text: 'Once upon', end, isStreaming: false }]);
  });

  test('that is older than the end of a turn begins it no more', async () => {
    const history = Promise.withResolvers<object>();
    answers['/api/messages/history'] = () => history.promise;
    const { session } = await openChat();
    // The turn ends while the answer is still open. The history was put together earlier and calls
    // the same task running, so it must not bring it back.
    report('cancelled');
    const running = { taskId: 'task-1', agentId: 'iris', crewId: null, jobId: null, segments: [] };
    history.resolve({ messages: [], running: [{ ...running, startedAt: new Date().toISOString() }] });
    await vi.waitFor(() => expect(session.historyFailure).toBe(''));
    // That nothing appears can't be waited for, so whatever is still queued gets a turn before the
    // list is found empty.
    await new Promise(resolve => setTimeout(resolve));
    expect(session.messages).toEqual([]);
  });

  // Nothing stored links these answers to their questions. By its duration "First" began 1010 ms
  // before 10:00:01.000, which is 10 ms before "One" was stored, and "Second" 20 ms before "Two".
  // Sorting strictly by when a turn began would put both above their questions.
  test('of an older release has each answer below its question', async () => {
    const question = { type: 'chat', from_agent: 'dashboard', content: 'Why?' };
    answers['/api/messages/history?agentId=CrewAI%3Airis'] = rows(
      { ...question, content: 'One', timestamp: '2026-01-01T10:00:00.000Z' },
      { ...row, content: 'First', duration_ms: 1010, timestamp: '2026-01-01T10:00:01.000Z' },
      { ...question, content: 'Two', timestamp: '2026-01-01T10:00:20.000Z' },
      {
        ...row,
        content: 'Second',
        task_id: 'task-2',
        duration_ms: 9020,
        timestamp: '2026-01-01T10:00:29.000Z',
      },
    );
    const { session } = await openChat();
    await vi.waitFor(() => expect(session.messages).toHaveLength(4), PATIENCE);
    expect(session.messages.map(message => message.text)).toEqual(['One', 'First', 'Two', 'Second']);
  });

  // Thinking that was not closed is no part of the answer. In the second case the segments make up
  // the content, so nothing is added; in the third the content is not in them and follows as a
  // part of its own.
  test.each([
    [{ content: 'Answer<think>half' }, 'Answer'],
    [
      { content: 'Look. Found', segments_json: JSON.stringify([text('Look.'), text(' Found')]) },
      'Look.| Found',
    ],
    [{ content: 'No key', segments_json: JSON.stringify([text('Half')]) }, 'Half|No key'],
  ])('shows of the broken-off reply %j each part once', async (reply, shown) => {
    answers['/api/messages/history?agentId=CrewAI%3Airis'] = rows({ ...row, duration_ms: null, ...reply });
    const { session } = await openChat();
    await vi.waitFor(() => expect(session.messages).toHaveLength(1), PATIENCE);
    // Leaves out the segments that are not text, such as thinking.
    const parts = session.messages[0]!.segments!.flatMap(part => (part.type === 'text' ? part.text : []));
    expect(parts.join('|')).toBe(shown);
  });

  const systemRow = { from_agent: 'system', timestamp: '2026-01-01T10:00:00.000Z' };
  test.each([
    ['began', [{ type: 'crew_started' }, { type: 'crew_step_started' }]],
    ['failed', [{ type: 'crew_error' }]],
    ['fell silent', [{ type: 'crew_step_completed' }]],
  ])(
    'shows the question before the notes that the crew %s, although they are stored first',
    async (_, notes) => {
      const { chat } = await openChat();
      // The question is stored 50 ms after the notes of its own run and still goes above them. The
      // error from two seconds earlier stays where it is, and so do the words of iris, which come
      // from a member and not from the system.
      answers['/api/messages/history?crewId'] = rows(
        { ...systemRow, type: 'crew_error', content: 'Old', timestamp: '2026-01-01T09:59:58.000Z' },
        { ...systemRow, type: 'crew_step_completed', from_agent: 'iris', content: 'Interrupted' },
        ...notes.map(note => ({ ...systemRow, ...note, content: 'Note' })),
        { type: 'crew_chat', from_agent: 'dashboard', content: 'Go', timestamp: '2026-01-01T10:00:00.050Z' },
      );
      useSettingsStore().crews = [{ id: 'crew-1', name: 'Launch' } as never];
      await nextTick();
      chat.selectSession('crew-crew-1');
      await vi.waitFor(() => expect(chat.sessions.at(-1)!.messages).toHaveLength(3 + notes.length), PATIENCE);
      expect(texts(chat.sessions.at(-1)!)).toEqual([
        'system: Old',
        'IRIS: Interrupted',
        'user: Go',
        ...notes.map(() => 'system: Note'),
      ]);
    },
  );

  test('is read of a conversation that is opened; of the others, the list shows the newest words', async () => {
    // Counts the readings of the history of max, which has to wait until his conversation is
    // opened.
    const read = vi.fn(() => rows({ ...row, from_agent: 'max', content: 'Old' }));
    answers['/api/messages/history?agentId=CrewAI%3Amax'] = read;
    // The words serve as the id too, so other words mean another message. The senders are named by
    // their ids without prefix.
    const latest = (content: string) => ({
      latest: { max: { ...rows({ ...row, from_agent: 'max', content }).messages[0], id: content } },
      cleared: { max: '2026-01-01T09:00:00.000Z' },
    });
    answers['/api/messages/latest'] = latest('Old');
    const { chat } = await openChat();
    // Looked up anew each time, as the order may change. He comes first although iris leads the
    // list of agents, because only his conversation has words to show.
    const max = () => chat.sortedP2pSessions[0]!;
    await vi.waitFor(() => expect(max()).toMatchObject({ name: 'MAX', glimpse: { text: 'Old' } }), PATIENCE);
    expect(getContextResetAt(max().id)).toBe('2026-01-01T09:00:00.000Z');

    answers['/api/agents'] = { agents: useBoardStore().agents };
    answers['/api/messages/latest'] = latest('New');
    await reconnect();
    // The connection was lost when this was said, so no event told of it: the newer words alone
    // make it unread.
    expect(max()).toMatchObject({ glimpse: { text: 'New' }, unreadCount: 1 });
    expect(read).not.toHaveBeenCalled();
    chat.selectSession(max().id);
    await vi.waitFor(() => expect(texts(max())).toEqual(['MAX: Old']), PATIENCE);
  });

  test('is read again for a conversation that comes back, and after a lost connection', async () => {
    const { chat, session } = await openChat();
    const read = vi.fn(() => rows({ ...row, content: 'New' }));
    // Answered only after the chat was opened, so the first reading is not counted.
    answers['/api/messages/history?agentId=CrewAI%3Airis'] = read;
    const board = useBoardStore();
    const [iris, max] = board.agents;
    // The agent goes and comes back, each time with a tick between, or the watchers would see no
    // change at all. The conversation made anew has to read its history again.
    board.agents = [max!];
    await nextTick();
    board.agents = [iris!, max!];
    await nextTick();
    chat.selectSession(session.id);
    await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(1), PATIENCE);

    answers['/api/agents'] = { agents: [iris, max] };
    // Why it failed is stored as the reply.
    report('error', { message: 'No model' }, { taskId: 'task-8' });
    // The second row is the stored form of the failure that was reported live for task-8; it is
    // shown once, as an error and not as words of the agent.
    read.mockReturnValue(
      rows(
        { ...row, content: 'New' },
        { ...row, task_id: 'task-8', content: 'No model', details_json: JSON.stringify({ end: 'error' }) },
      ),
    );
    // Looked up by its id, as the one from the beginning was given up when the agent went.
    const again = chat.sessions.find(({ id }) => id === session.id)!;
    // No running turn is named in the history that is read next, so this reply keeps its words but
    // stops streaming.
    report('delta', { text: 'Nobody works on this any more' }, { taskId: 'task-9' });
    await reconnect();
    expect(read).toHaveBeenCalledTimes(2);
    expect(texts(again)).toEqual([
      'IRIS: New',
      'system: Agent execution error: No model',
      'IRIS: Nobody works on this any more',
    ]);
    expect(again.messages.at(-1)?.isStreaming).toBe(false);
  });
});
