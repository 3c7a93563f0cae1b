import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { waitUntil } from '../../../testing/backend.ts';
import { withModel } from '../../../testing/chat.ts';
import { type ModelServer, startModelServer } from '../../../testing/modelServer.ts';
import { currentTrail, followTrail, joinTrail } from '../../shared/triggerTrail.ts';
import type { TurnMessage } from './turnMessage.ts';

// Messages between agents and from triggers have no route of their own: this test calls the queue as they do.

const reports = vi.hoisted(() => [] as any[]);
vi.mock('./intake.ts', () => ({
  relayProgress: (event: object) => void reports.push({ ...event, triggers: currentTrail().triggers }),
  settleEnd: async () => {},
}));
vi.mock('./turn/runner.ts', async importOriginal => {
  const { runMessageTurn } = await importOriginal<typeof import('./turn/runner.ts')>();
  return {
    runMessageTurn: async (turn: Parameters<typeof runMessageTurn>[0]) => {
      if (turn.message.content === 'Break out') throw new Error('broken runner');
      return runMessageTurn(turn);
    },
  };
});

let model: ModelServer;
let chat: typeof import('./queue.ts');
let messageLog: typeof import('../../models/messageLog.ts');

beforeAll(async () => {
  model = await startModelServer();
  const { env, prepare } = withModel(model, { agents: ['ann'] });
  Object.assign(process.env, env);
  prepare!(process.env.VANTREL_DATA_DIR!);
  (await import('../../models/db.ts')).initDb();
  const { offerServices } = await import('../../runtime/tools/index.ts');
  offerServices((await import('../toolServices.ts')).toolServices);
  chat = await import('./queue.ts');
  messageLog = await import('../../models/messageLog.ts');
});
afterAll(() => model?.close());

const ofTask = (taskId: string) => reports.filter(report => report.taskId === taskId);
const endOf = async (taskId: string) => {
  const find = () => ofTask(taskId).find(({ type }) => ['complete', 'error', 'cancelled'].includes(type));
  await waitUntil(find);
  return find();
};
const plainChat = (content: string): TurnMessage => ({ type: 'chat', turnKind: 'plain_chat', content });
const notice = (content: string, id: string = crypto.randomUUID()): TurnMessage => ({
  type: 'agent_msg',
  content,
  preempt: false,
  deliveryMode: 'intra',
  display: { kind: 'agent_message', fromName: 'Ben', text: content, timestamp: '2027-01-01T00:00:00.000Z' },
  inter: { id, type: 'agent_msg', from: 'ben', to: 'ann', content, timestamp: '2027-01-01T00:00:00.000Z' },
});

/** Whether the newest request shows the model this text. */
const asked = (text: string) =>
  waitUntil(() => model.requests.at(-1)?.body.messages.some((message: any) => message.content === text));

/** Resolves once the clients have been shown this text. */
async function shown(text: string): Promise<void> {
  const { addListener } = await import('../../events/sse.ts');
  await new Promise<void>(resolve => {
    const stop = addListener((_event, { data }: any) => {
      if (data?.text !== text) return;
      stop();
      resolve();
    });
  });
}

test('brings notices into the turn that is being prepared or runs', async () => {
  const allSent = Promise.withResolvers<void>();
  model.answer([{ text: 'Working.' }, { until: allSent.promise }], 'Noted.');
  const turn = await chat.send('ann', plainChat('Work'));
  const early = await chat.send('ann', notice('Be careful'));
  await shown('Working.');
  const late = await chat.send('ann', notice('Be quick'));
  allSent.resolve();
  expect([early, late]).toMatchObject([
    { taskId: turn.taskId, deliveryMode: 'intra' },
    { taskId: turn.taskId, deliveryMode: 'intra' },
  ]);
  expect((await endOf(turn.taskId)).data.segments).toMatchObject([
    { type: 'notification', id: early.deliveryId, pending: false },
    { type: 'text', text: 'Working.' },
    { type: 'notification', id: late.deliveryId, fromName: 'Ben', content: 'Be quick', pending: false },
    { type: 'text', text: 'Noted.' },
  ]);
  await asked('Be quick');
  expect(messageLog.findLatestByTaskId(turn.taskId)).toBeNull();
});

test('gives a notice that nobody has read a turn of its own', async () => {
  model.answer([{ text: 'Working on.' }, { wait: 15_000 }], 'Hello Ben.');
  const turn = await chat.send('ann', plainChat('Work on'));
  await shown('Working on.');
  const requeued = Promise.withResolvers<any>();
  await chat.send('ann', { ...notice('Read me'), onIntraFallback: requeued.resolve });
  chat.cancel(turn.taskId);
  const { taskId, deliveryMode } = await requeued.promise;
  expect(deliveryMode).toBe('inter');
  expect(messageLog.findLatestByTaskId(taskId)).toMatchObject({ type: 'agent_msg', from_agent: 'ben' });
  expect(JSON.stringify((await endOf(turn.taskId)).data.segments)).not.toContain('Read me');
  expect((await endOf(taskId)).data.response).toBe('Hello Ben.');
});

test('accepts a message whose card can not be stored', async () => {
  const first = await chat.send('ann', notice('One', 'same-id'));
  const second = await chat.send('ann', notice('Two', 'same-id'));
  expect([first.deliveryMode, second.deliveryMode]).toEqual(['inter', 'inter']);
  expect(await endOf(second.taskId)).toMatchObject({ type: 'complete' });
});

test('waits for the end of a turn', async () => {
  model.answer('Done.');
  expect(await chat.sendAndWait('ann', { content: 'Do it' })).toMatchObject({
    success: true,
    status: 'complete',
    output: 'Done.',
    error: null,
  });
  model.answer([{ wait: 15_000 }]);
  const signal = AbortSignal.timeout(100);
  const cancelled = { success: false, status: 'cancelled', error: 'Task cancelled by user' };
  expect(await chat.sendAndWait('ann', { content: 'Do it slowly' }, { signal })).toMatchObject(cancelled);
  expect(await chat.sendAndWait('ann', { content: 'Too late' }, { signal })).toEqual(cancelled);
});

test('reports the end of a turn that broke out of its runner', async () => {
  const answer = await chat.sendAndWait('ann', { content: 'Break out' });
  expect(answer).toMatchObject({ success: false, status: 'error', error: 'broken runner' });
  await waitUntil(() => !chat.isAgentBusy('ann'));
  expect(reports.at(-1)).toMatchObject({ type: 'agent_status', data: { status: 'idle' } });
});

test('a message of the user waits for the turn that a trigger has begun', async () => {
  const isWritten = Promise.withResolvers<void>();
  model.answer([{ text: 'Checking' }, { until: isWritten.promise }, { text: ' done.' }], 'Hello.');
  const wake = await chat.send('ann', { ...notice('Check the stock'), type: 'hook', deliveryMode: 'inter' });
  await shown('Checking');
  const { taskId } = await chat.send('ann', plainChat('Hi'));
  isWritten.resolve();
  expect(await endOf(wake.taskId)).toMatchObject({ type: 'complete', data: { response: 'Checking done.' } });
  expect(await endOf(taskId)).toMatchObject({ type: 'complete', data: { response: 'Hello.' } });
});

test('whatever a turn does is due to the triggers whose messages it has read, and to no others', async () => {
  const wake = (trigger: string) =>
    followTrail({ triggers: [trigger], isJob: false }, () =>
      chat.send('ann', { ...notice(`Wake of ${trigger}`), type: 'hook', onRead: () => joinTrail(trigger) }),
    );
  const isTold = Promise.withResolvers<void>();
  model.answer([{ text: 'Busy' }, { until: isTold.promise }], 'Read.');
  const turn = await chat.send('ann', plainChat('Go on'));
  await shown('Busy');
  await wake('read');
  isTold.resolve();
  expect((await endOf(turn.taskId)).triggers).toEqual(['read']);

  model.answer([{ text: 'Busier' }, { wait: 15_000 }], 'Woken.');
  const next = await chat.send('ann', plainChat('And on'));
  await shown('Busier');
  await wake('late');
  chat.cancel(next.taskId);
  expect((await endOf(next.taskId)).triggers).toEqual([]);
  await waitUntil(() => reports.some(({ data }) => data.response === 'Woken.'));
  expect(reports.findLast(({ data }) => data.response === 'Woken.').triggers).toEqual(['late']);
});
