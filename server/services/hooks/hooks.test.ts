/*
 * Runs the trigger engine on a fake clock, with a fake chat that records the messages it accepts.
 * A test registers triggers, moves the clock or broadcasts events, and then checks what was sent
 * and what was stored. The tests share one database, so its tables are emptied and the engine is
 * started anew before each. Task ids follow the order of sending, which lets a test end a certain
 * turn as nr-1 or nr-2.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { broadcast } from '../../events/sse.ts';
import { initDb, queryAll, queryRun } from '../../models/db.ts';
import type { TurnMessage } from '../turns/index.ts';
import {
  listFires,
  listTriggers,
  pauseTrigger,
  registerTrigger,
  removeNodeHooks,
  resumeTrigger,
  retryFire,
  startHookEngine,
  updateDeliveryMode,
} from './index.ts';

beforeAll(() => initDb());

/** What agents were told, in the order in which they were. */
let sent: (TurnMessage & { to: string; taskId: string })[];
let refusal: string | null;
/**
 * With 'inter' a wake gets a turn of its own, with 'intra' it joins one that is running.
 */
let deliveryMode: 'intra' | 'inter';
let stop = () => {};

/** As the chat does it, with the card that announces a turn of its own. */
async function send(to: string, message: TurnMessage) {
  if (refusal) throw new Error(refusal);
  // Refused messages throw above and use up no number: the first accepted one is nr-1, even after
  // failures.
  const taskId = `nr-${sent.length + 1}`;
  sent.push({ ...message, to, taskId });
  // Goes out before the task id is returned, so the engine hears this event while the trigger is
  // still firing.
  if (deliveryMode === 'inter') broadcast('agent_message', { ...message.inter, taskId });
  return { success: true, status: 'processing', taskId, deliveryMode, deliveryId: null } as const;
}

const start = () => {
  // Stopping first keeps two engines from running at once, and makes a second call act as a
  // restart of the backend.
  stop();
  stop = startHookEngine(send, async () => null);
};
const minutes = (count: number) => vi.advanceTimersByTimeAsync(count * 60_000);
/**
 * Moves no time, but lets promises and timers that are due already run, as broadcast doesn't wait
 * for the fires it starts.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);
const end = (taskId: string, type: 'complete' | 'error', message = '') =>
  broadcast('agent_progress', { taskId, agentId: 'a', type, data: { message } } as any);

beforeEach(() => {
  // The clock is faked before the engine starts, so that its timers are fake too. Half a minute is
  // left until 09:00.
  vi.useFakeTimers({ now: new Date('2027-01-05T08:59:30') });
  for (const table of ['hooks', 'hook_fires', 'message_log']) queryRun(`DELETE FROM ${table}`);
  sent = [];
  refusal = null;
  deliveryMode = 'inter';
  start();
});
afterEach(() => {
  stop();
  vi.useRealTimers();
});

const request = { description: 'D', instruction: 'Do it', type: 'time' as const };
const onTime = (config: object, agentId = 'a') =>
  registerTrigger(agentId, { ...request, config: { ...config } });
const onEvent = (event: string, more: object = {}, agentId = 'a') =>
  registerTrigger(agentId, { ...request, type: 'event', config: { event, ...more } });
const rowChange = (rowId: string, more: object = {}) =>
  broadcast('table_updated' as any, { tableId: 't', rowId, ...more } as any);

test('a reminder comes once in its minute, however often the backend starts in it', async () => {
  const { id } = onTime({ kind: 'once', at: '2027-01-05 09:00' });
  start();
  await minutes(0.5);
  end('nr-1', 'complete');
  start();
  await minutes(3);
  expect(sent).toMatchObject([{ to: 'a', preempt: false, acceptIntra: true }]);
  expect(sent[0]!.content).toBe(
    `[本回合由钩子「D」自动唤醒（hookId: ${id}）。注意：不要在本回合注册与该触发器相同的触发器，避免循环。]\n\nDo it`,
  );
  expect(listTriggers('a')).toMatchObject([{ enabled: false, fireCount: 1, nextFireAt: null }]);
  expect(() => resumeTrigger(id)).toThrow('already fired');
});

test('an interval of a minute wakes in every minute, and one that was missed is not made up for', async () => {
  onTime({ kind: 'interval', minutes: 1 });
  const { id } = onTime({ kind: 'once', at: '2027-01-05T09:10' });
  await minutes(6);
  expect(sent).toHaveLength(5);
  stop();
  // The engine was off at 09:10, so the reminder is lost, and the hours of missed intervals bring
  // no wake at 12:00:10.
  vi.setSystemTime(new Date('2027-01-05T12:00:10'));
  start();
  await settle();
  expect(sent).toHaveLength(5);
  await minutes(2);
  expect(sent).toHaveLength(7);
  expect(() => resumeTrigger(id)).toThrow('expired without firing');
});

test('a paused trigger stays so over a restart, and goes on when it is resumed', async () => {
  const { id } = onTime({ kind: 'interval', minutes: 1 });
  pauseTrigger(id);
  start();
  await minutes(3);
  expect(sent).toHaveLength(0);
  resumeTrigger(id);
  await minutes(2);
  // What was missed meanwhile is skipped first.
  expect(sent).toHaveLength(1);
});

test('a trigger on messages is not woken by its own wake, nor by those of others', async () => {
  onEvent('agent_message');
  onEvent('agent_message', {}, 'b');
  onEvent('hook_fired');
  // One message wakes both agents, and each wake broadcasts an agent_message and a hook_fired of
  // its own; none of these may wake anybody.
  broadcast('agent_message', { from: 'x' });
  await settle();
  expect(sent.map(({ to }) => to)).toEqual(['a', 'b']);
  await minutes(6);
  // The turn nr-1 is still open, so a message from it wakes neither agent; once it has ended, the
  // same message wakes both.
  broadcast('agent_message', { from: 'x', taskId: 'nr-1' });
  await settle();
  expect(sent).toHaveLength(2);
  end('nr-1', 'complete');
  broadcast('agent_message', { from: 'x', taskId: 'nr-1' });
  await settle();
  expect(sent).toHaveLength(4);
});

test('the end of a turn that a trigger began doesn’t begin the next one, however long it took', async () => {
  onEvent('agent_progress', { filters: { type: 'complete' } });
  end('nr-0', 'complete');
  await minutes(6);
  end('nr-1', 'complete');
  await settle();
  expect(sent).toHaveLength(1);
});

test('three failures in a row pause a trigger, and the user is told once', async () => {
  onTime({ kind: 'interval', minutes: 1 });
  await minutes(3);
  end('nr-1', 'error', 'No model');
  end('nr-2', 'complete');
  refusal = 'Full';
  await minutes(9);
  // The two wakes that got through make up fireCount. Refused ones throw in deliver before addFire
  // is reached, and the third in a row pauses the trigger.
  expect(listTriggers('a')).toMatchObject([{ enabled: false, consecutiveFailures: 3, fireCount: 2 }]);
  expect(queryAll('SELECT type, from_agent, to_agent, content FROM message_log')).toEqual([
    {
      type: 'hook_notice',
      from_agent: 'system',
      to_agent: 'dashboard',
      content: expect.stringMatching(/^Trigger "D" has failed 3 times in a row .* Last error: Full$/),
    },
  ]);
});

test('what the user interrupts is no failure of the trigger that had joined it', async () => {
  deliveryMode = 'intra';
  const { id } = onTime({ kind: 'interval', minutes: 1 });
  await minutes(2);
  const data = { message: 'Task cancelled by user', interrupted: true };
  broadcast('agent_progress', { taskId: 'nr-1', agentId: 'a', type: 'cancelled', data } as any);
  // The fire is closed as an error all the same; it is the trigger's count that is spared.
  expect(listFires(id)).toMatchObject([{ status: 'error' }]);
  expect(listTriggers()).toMatchObject([{ consecutiveFailures: 0 }]);
});

test('a wake that a running turn gave back is followed through the turn that carries it instead', async () => {
  deliveryMode = 'intra';
  const { id } = onTime({ kind: 'interval', minutes: 1 });
  await minutes(2);
  const back = { success: true, status: 'processing', deliveryMode: 'inter', deliveryId: null } as const;
  // The chat hands the unread message to nr-9. From then on the end of nr-1 means nothing to the
  // fire, and nr-9 decides how it ends.
  sent[0]!.onIntraFallback!({ ...back, taskId: 'nr-9' });
  end('nr-1', 'complete');
  expect(listFires(id)).toMatchObject([{ status: 'sent', task_id: 'nr-9' }]);
  end('nr-9', 'error', 'No model');
  expect(listFires(id)).toMatchObject([{ status: 'error', note: 'No model', retryable: false }]);
});

test('what a restart cut off has failed, and counts for nothing', async () => {
  const { id } = onTime({ kind: 'interval', minutes: 1 });
  await minutes(2);
  start();
  const note = 'The workbench was restarted before this wake-up was finished.';
  expect(listFires(id)).toMatchObject([{ status: 'error', note }]);
  expect(listTriggers()).toMatchObject([{ enabled: true, consecutiveFailures: 0 }]);
});

test('an agent has at most 20 triggers and 50 wakes a day, over restarts too', async () => {
  for (let minute = 1; minute <= 20; minute++) onTime({ kind: 'interval', minutes: minute });
  // All 20 places are taken, yet the repeated interval is reported as a duplicate, so that check
  // comes before the quota.
  expect(() => onTime({ kind: 'interval', minutes: 1 })).toThrow('Duplicate trigger: you already have');
  expect(() => onTime({ kind: 'interval', minutes: 21 })).toThrow('Trigger quota reached');
  await minutes(10);
  start();
  await minutes(60);
  expect(sent).toHaveLength(50);
  expect(listTriggers('a').reduce((sum, { fireCount }) => sum + fireCount, 0)).toBe(50);
  // From 10:09:30 to 01:09:30 the next day: the allowance starts anew at local midnight, and the
  // hour after it uses up another 50.
  await minutes(15 * 60);
  expect(sent).toHaveLength(100);
});

test('a table watch of a node that could not be told is repeated once, with the same event', async () => {
  // The origin names node n1, which makes each fire a run of that node: stored before it is sent,
  // and told in a turn of its own.
  const watch = { ...request, type: 'event' as const, config: { event: 'table_updated' }, origin: 'auto:n1' };
  const { id } = registerTrigger('a', watch);
  expect(() => updateDeliveryMode(id, 'intra')).toThrow('只能轮间投送');
  refusal = 'Full';
  rowChange('r1');
  await settle();
  const [failed] = listFires(id);
  expect(failed).toMatchObject({ status: 'error', note: 'Full', task_id: null, retryable: true });
  refusal = null;
  const retry = await retryFire(id, failed!.id);
  expect(sent).toMatchObject([
    { deliveryMode: 'inter', acceptIntra: false, executionId: retry.fireId, nodeId: 'n1' },
  ]);
  // The event was stored with the failed fire, so the retry can tell of the same row although
  // nothing was broadcast again.
  expect(sent[0]!.content).toContain('"rowId": "r1"');
  await expect(retryFire(id, failed!.id)).rejects.toThrow('这次记录不可重试，或已经存在重试记录');
});

test('triggers go with the agent or the node that they belong to, and with no other', () => {
  const watch = (agentId: string, origin: string) => {
    const config = { event: 'table_updated', filters: { nodeId: origin } };
    return registerTrigger(agentId, { ...request, type: 'event', config, origin }).id;
  };
  // The ids are near misses: an underscore is a wildcard in SQL LIKE and would match ab, and n1 is
  // a prefix of n10.
  const [, ofNode, kept] = [watch('a_', 'manual'), watch('ab', 'suggested:n1'), watch('ab', 'auto:n10')];
  broadcast('agent_deleted', { id: 'CrewAI:a_', pureId: 'a_' });
  expect(listTriggers().map(({ id }) => id)).toEqual([kept, ofNode]);
  removeNodeHooks('n1');
  expect(listTriggers().map(({ id }) => id)).toEqual([kept]);
});

test('a trigger that waits for something deleted is paused, and the user is told', () => {
  const waits = [
    onEvent('workflow_completed', { filters: { jobId: 'j1' } }),
    onEvent('workflow_completed', { filters: { jobId: 'j2' } }),
    onEvent('mail_message_received', { filters: { accountId: 'm1' } }),
  ];
  broadcast('job_deleted', { id: 'j1' });
  broadcast('mail_account_updated', { accountId: 'm1', deleted: true });
  const isOn = Object.fromEntries(listTriggers().map(({ id, enabled }) => [id, enabled]));
  expect(waits.map(({ id }) => isOn[id])).toEqual([false, true, false]);
  // One notice for each paused trigger; the one for j2 still has its job to wait for and stays on.
  expect(queryAll("SELECT 1 FROM message_log WHERE type = 'hook_notice'")).toHaveLength(2);
});
