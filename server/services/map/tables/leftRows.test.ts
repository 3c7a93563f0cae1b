/*
 * Plays agents' turns against the real table service and trigger engine, on a fake clock, to see
 * when rows left unfinished wake an agent again. Each test opens a desk whose trigger listens for
 * rows in state `new`; adding such rows makes the engine call the stub `send`, which only records
 * a task id in `woken`. `work` then acts out the turn that belongs to the latest id, and its end
 * reaches `watchClaims` as a progress event.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { initDb, queryRun } from '../../../models/db.ts';
import { listAgentMessages } from '../../../models/messageLog.ts';
import { pauseTrigger, registerTrigger, resumeTrigger, startHookEngine } from '../../hooks/index.ts';
import { postProgress } from '../../turns/index.ts';
import * as map from '../index.ts';

let ends: (() => void)[] = [];
/** The tasks with which the agent was woken. */
const woken: string[] = [];

beforeEach(() => {
  initDb();
  // Otherwise the agent goes on with turns of the test before, which have had no end.
  queryRun('DELETE FROM hook_events');
  vi.useFakeTimers({ now: new Date('2027-01-05T08:59:30') });
  woken.length = 0;
  const send = async () => {
    // Ids follow the length of the emptied list, so a test's first wake is `task-1`, which `work`
    // takes as its default task.
    woken.push(`task-${woken.length + 1}`);
    return { taskId: woken.at(-1)!, deliveryMode: 'inter' } as any;
  };
  // Both have to listen before a turn is played: `watchClaims` learns only from progress events
  // that one has ended.
  ends = [startHookEngine(send, async () => null), map.watchClaims()];
});
afterEach(() => {
  for (const end of ends) end();
  vi.useRealTimers();
});

/** A table whose new rows wake the agent `a`, who is on duty. */
function openDesk(name: string) {
  const pipelineId = map.createPipeline(map.createBusiness({ name }).id, { name: 'Films' });
  const nodeId = map.createNode(pipelineId, { name: 'Texts' });
  const states = ['new', 'translated', { value: 'paid', terminal: true }];
  const fields = [{ name: 'State', type: 'select', options: states }];
  const { id: tableId } = map.createTable({ nodeId, name: 'Topics', fields });
  const fieldId = map.getTable(tableId)!.fields[0]!.id;
  const hook = registerTrigger('a', {
    description: 'Write',
    type: 'event',
    instruction: 'Claim',
    origin: `auto:${nodeId}`,
    config: { event: 'table_updated', filters: { tableId }, fieldFilters: { [fieldId]: 'new' } },
  });
  const add = async (count = 1) => {
    for (let row = 0; row < count; row++) await map.createRow(tableId, { [fieldId]: 'new' });
    await vi.advanceTimersByTimeAsync(0);
  };
  /** One turn, in which an agent takes all rows and finishes the newest of them; answers how many it got. */
  const work = async (
    done: number,
    { agentId = 'a', taskId = woken.at(-1)!, meanwhile = async () => {} } = {},
  ) => {
    postProgress(taskId, agentId, 'agent_status', { status: 'busy' });
    const claim = { fieldId, fromState: 'new' };
    const { rows } = map.claimRows(tableId, claim, `agent:${agentId}`, { taskId, agentId });
    await meanwhile();
    // With 5 rows and `done` 2 this starts at index 3 and finishes the last two; 0 finishes none.
    // `done` must not exceed the rows claimed, as a negative start would count from the end.
    for (const { id } of rows.slice(rows.length - done)) {
      await map.updateRow(id, { [fieldId]: 'translated' }, `agent:${agentId}`);
    }
    postProgress(taskId, agentId, 'complete', { response: 'Done.' } as any);
    postProgress(taskId, agentId, 'agent_status', { status: 'idle' });
    // Half an hour of fake time lets a delayed wake happen before the caller reads `woken.length`.
    await vi.advanceTimersByTimeAsync(30 * 60_000);
    return rows.length;
  };
  const rename = async (names: Record<string, string>) => {
    // `changeField` refuses a new name that isn't among the options sent with it, so the whole
    // list goes along with the names already replaced.
    const options = states.map(state => (typeof state === 'string' ? (names[state] ?? state) : state));
    map.updateField(fieldId, { options, renamedOptions: names });
  };
  return { add, work, rename, tableId, fieldId, hookId: hook.id };
}

test('an agent is woken again for rows that it has left, as long as it gets on with them', async () => {
  const { add, work } = openDesk('Studio');
  const notices = () => listAgentMessages('a', 50).filter(({ type }) => type === 'agent_notice');
  await add(5);
  expect(woken).toHaveLength(1);
  // The array is filled from left to right, so the count is read after the turn: 5 rows claimed, 2
  // finished, and a second wake for the other 3.
  expect([await work(2), woken.length]).toEqual([5, 2]);
  expect([await work(2), woken.length]).toEqual([3, 3]);
  // The last one stays where it is, for whatever reason: the user hears of it once.
  expect([await work(0), woken.length]).toEqual([1, 3]);
  expect(notices()).toMatchObject([{ content: expect.stringContaining('1') }]);
  await add();
  // The turn gets the stuck row and the new one. Finishing just the new one brings neither a fifth
  // wake nor a second notice.
  expect([await work(1), woken.length]).toEqual([2, 4]);
  expect(notices()).toHaveLength(1);
});

test('a state may get another name while an agent works on its rows', async () => {
  const { add, work, rename } = openDesk('Shop');
  await add(3);
  const meanwhile = () => rename({ new: 'fresh' });
  // The two unfinished rows are called `fresh` by now; claims and the trigger's filter were
  // renamed with them, so the wake still comes.
  expect([await work(1, { meanwhile }), woken.length]).toEqual([3, 2]);
});

test('what the user decides about a row whose state was deleted holds against the agent at work', async () => {
  const { add, work, tableId, fieldId } = openDesk('Archive');
  await add();
  const meanwhile = async () => {
    const field = { id: fieldId, name: 'State', options: ['translated', 'paid'] };
    // Leaving `new` out of the options takes the value from the row, since saving a whole schema
    // doesn't keep lost states.
    map.updateTableSchema(tableId, { name: 'Topics', fields: [field] });
    const [row] = map.listRows(tableId);
    expect(row!.values).toEqual({});
    const turn = { taskId: woken.at(-1)!, actor: 'agent:a' };
    const isOvertaken = () => map.isOvertaken(row!.id, { [fieldId]: 'translated' }, turn);
    expect(isOvertaken()).toBe(false);
    // Without an actor the change counts as the user's, and that overtakes the agent's claim.
    await map.updateRow(row!.id, { [fieldId]: 'paid' });
    expect(isOvertaken()).toBe(true);
  };
  await work(0, { meanwhile });
});

test('the agent on duty is woken for rows that a helper has left, and for none that are done', async () => {
  const { add, work } = openDesk('Office');
  await add(5);
  const meanwhile = async () => {
    expect([await work(0), woken.length]).toEqual([0, 2]);
    expect([await work(0), woken.length]).toEqual([0, 2]);
  };
  const helper = { agentId: 'helper', taskId: 'task-helper', meanwhile };
  // The helper held all 5 rows, so the turns in between got none. It leaves 3, which wake `a`;
  // with the 2 added next, `a` gets 5.
  expect([await work(2, helper), woken.length]).toEqual([5, 3]);
  await add(2);
  expect([await work(5), woken.length]).toEqual([5, 4]);
});

test('an agent whose trigger is resumed begins with the rows that have come meanwhile', async () => {
  const { add, work, hookId } = openDesk('Gallery');
  const resume = async () => {
    pauseTrigger(hookId);
    await vi.advanceTimersByTimeAsync(0);
    resumeTrigger(hookId);
    await vi.advanceTimersByTimeAsync(0);
    return woken.length;
  };
  expect(await resume()).toBe(0);
  pauseTrigger(hookId);
  await add(3);
  // Three rows that came during the pause make one wake, and its turn gets them all.
  expect([await resume(), await work(3)]).toEqual([1, 3]);
  expect(await resume()).toBe(1);
});
