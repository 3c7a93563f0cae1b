import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { initDb } from '../../../models/db.ts';
import { listAgentMessages } from '../../../models/messageLog.ts';
import { registerTrigger, startHookEngine } from '../../hooks/index.ts';
import { postProgress } from '../../turns/index.ts';
import * as map from '../index.ts';

let ends: (() => void)[] = [];
/** The tasks with which the agent was woken. */
const woken: string[] = [];

beforeEach(() => {
  initDb();
  vi.useFakeTimers({ now: new Date('2027-01-05T08:59:30') });
  const send = async () => {
    woken.push(`task-${woken.length + 1}`);
    return { taskId: woken.at(-1)!, deliveryMode: 'inter' } as any;
  };
  ends = [startHookEngine(send, async () => null), map.watchClaims()];
});
afterEach(() => {
  for (const end of ends) end();
  vi.useRealTimers();
});

test('an agent is woken again for rows that it has left, as long as it gets on with them', async () => {
  const pipelineId = map.createPipeline(map.createBusiness({ name: 'Studio' }).id, { name: 'Films' });
  const states = ['new', 'translated', { value: 'paid', terminal: true }];
  const { id: tableId } = map.createTable({
    nodeId: map.createNode(pipelineId, { name: 'Texts' }),
    name: 'Topics',
    fields: [{ name: 'State', type: 'select', options: states }],
  });
  const fieldId = map.getTable(tableId)!.fields[0]!.id;
  const add = () => map.createRow(tableId, { [fieldId]: 'new' });
  for (let row = 0; row < 4; row++) await add();
  registerTrigger('a', {
    description: 'Write',
    type: 'event',
    instruction: 'Claim',
    config: { event: 'table_updated', filters: { tableId }, fieldFilters: { [fieldId]: 'new' } },
  });

  /** One turn, in which the agent takes all rows and finishes the newest of them. */
  const work = async (done: number) => {
    const taskId = woken.at(-1)!;
    postProgress(taskId, 'a', 'agent_status', { status: 'busy' });
    const { rows } = map.claimRows(tableId, { fieldId, fromState: 'new' }, 'agent:a', {
      taskId,
      agentId: 'a',
    });
    for (const { id } of rows.slice(rows.length - done)) {
      await map.updateRow(id, { [fieldId]: 'translated' }, 'agent:a');
    }
    postProgress(taskId, 'a', 'complete', { response: 'Done.' } as any);
    postProgress(taskId, 'a', 'agent_status', { status: 'idle' });
    await vi.advanceTimersByTimeAsync(30 * 60_000);
    return [rows.length, woken.length];
  };
  const notices = () => listAgentMessages('a', 50).filter(({ type }) => type === 'agent_notice');

  await add();
  await vi.advanceTimersByTimeAsync(0);
  expect(woken).toHaveLength(1);
  expect(await work(2)).toEqual([5, 2]);
  expect(await work(2)).toEqual([3, 3]);
  // The last one stays where it is, for whatever reason: the user hears of it once.
  expect(await work(0)).toEqual([1, 3]);
  expect(notices()).toMatchObject([{ content: expect.stringContaining('1') }]);
  await add();
  await vi.advanceTimersByTimeAsync(0);
  expect(await work(1)).toEqual([2, 4]);
  expect(notices()).toHaveLength(1);
});
