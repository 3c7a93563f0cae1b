/*
 * Runs the trigger tools as an agent calls them and checks both the answer it reads and the
 * triggers left in the database. The agent behind the calls is a1. Where a case can't be made
 * through a tool, such as a trigger of another agent, registerTrigger is called directly. The last
 * table covers the refusals of send_agent_message.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { agentTools } from '../../../../testing/agentTools.ts';
import { initDb, queryRun } from '../../../models/db.ts';
import { listTriggers, registerTrigger } from '../../../services/hooks/index.ts';
import { localIso } from '../../../shared/rules/localTime.ts';

beforeAll(() => initDb());
// Each test counts on an empty table, since leftovers would show up in the lists or be refused as
// duplicates. With void the hook returns nothing to vitest.
beforeEach(() => void queryRun('DELETE FROM hooks'));

const { call } = agentTools();
/**
 * The defaults come first, so a row can replace any of them, as the one with a blank description
 * does.
 */
const register = (args: object) =>
  call('register_trigger', { description: 'D', type: 'time', instruction: 'Do it', ...args });

// An object is the config expected to be stored, a string a piece of the expected refusal. Some
// refusals come from conditionOf and others from the registration behind it, and the rows don't
// tell them apart.
test.each<[object, object | string]>([
  [
    { at: '2030-01-05 09:00', interval_minutes: 0, times: [] },
    { kind: 'once', at: '2030-01-05T09:00' },
  ],
  [
    { interval_minutes: '29', at: '' },
    { kind: 'interval', minutes: 29 },
  ],
  [{ interval_minutes: 28 }, 'The shortest interval is 29 minutes'],
  [{ interval_minutes: 30, at: '2030-01-05T09:00' }, "they can't be combined"],
  [{ interval_minutes: 30, times: ['09:00'] }, 'give one of them'],
  [{ at: '2020-01-05T09:00' }, `has passed already: ${localIso(new Date('2020-01-05T09:00'))}. It is 20`],
  [{ interval_minutes: 2.5 }, 'kind=interval requires config.minutes'],
  [{ times: ['09:00'] }, { kind: 'daily', times: ['09:00'] }],
  [
    { interval_minutes: 0, times: ['09:00'], days: [] },
    { kind: 'daily', times: ['09:00'] },
  ],
  [{ times: ['9:00'] }, 'kind=daily requires config.times'],
  [
    { days: [1], times: ['09:00'] },
    { kind: 'weekly', days: [1], times: ['09:00'] },
  ],
  [{ days: [1] }, 'type=time needs exactly one schedule shape'],
  [{ at: 'tomorrow' }, 'kind=once requires config.at'],
  [{ type: 'event', event: 'job_created', filters_json: 'null' }, { event: 'job_created' }],
  [
    { type: 'event', event: 'job_updated', filters_json: '{"jobId":"1"}' },
    { event: 'job_updated', filters: { jobId: '1' } },
  ],
  [{ type: 'event', event: 'job_updated', filters_json: 'jobId=1' }, 'filters_json is not valid JSON'],
  [{ type: 'event', event: 'job_updated', filters_json: '{"a":{}}' }, 'must be a scalar'],
  [
    { type: 'event', event: 'workflow_completed', filters_json: '{"job":"1"}' },
    'workflow_completed has no job. It can be filtered by jobId.',
  ],
  [{ type: 'event', event: 'table_updated', filters_json: '{"status":"new"}' }, 'Unsupported table_updated'],
  [
    { type: 'event', event: 'table_updated', field_filters_json: '{"f":1}' },
    'requires config.filters.tableId',
  ],
  [{ type: 'event', event: 'mail_message_received' }, 'no mailbox is open to agents'],
  [
    { type: 'event', event: 'mail_message_received', filters_json: '{"from":"li@example.org"}' },
    'new mail has no from. It can be filtered by accountId',
  ],
  [
    { type: 'event', event: 'table_updated', filters_json: '{"tableId":"twin-1:table:orders"}' },
    'Use that event with tableId',
  ],
  [{ type: 'event' }, 'type=event requires config.event'],
  [{ type: 'event', event: 'mail_received' }, 'there is no event "mail_received". Events: system_ready, '],
  [{ type: 'sometime' }, 'type must be "time" or "event".'],
  [{ times: ['09:00'], description: ' ' }, 'description is required'],
])('registers %j as %j', async (args, expected) => {
  const answer = await register(args);
  if (typeof expected === 'string') {
    expect(answer).toContain(expected);
    expect(answer).toMatch(/^Error: /);
    // A refusal must leave nothing behind, for any agent: the list is asked for without an id.
    expect(listTriggers()).toEqual([]);
  } else {
    expect(answer).toMatch(/^Trigger registered \(id: \S+\)\. .*Now tell the user/);
    // The list must hold exactly one trigger, but its fields are matched in part: a config with
    // more members than expected would pass as well.
    expect(listTriggers('a1')).toMatchObject([{ agentId: 'a1', origin: 'manual', config: expected }]);
  }
});

test('two instructions for one occasion are two triggers, and the agent hears of the first', async () => {
  // The expected times carry +08:00, so the zone is fixed, whatever the machine's own is.
  vi.stubEnv('TZ', 'Asia/Shanghai');
  const at = '2030-01-05T15:00';
  expect(await register({ at })).toContain('Next fire: 2030-01-05T15:00:00+08:00. Now');
  // Taken while there is only one trigger, so that its id can be looked for in the answer to the
  // second.
  const [first] = listTriggers('a1');
  // Same time and same instruction: refused. With another instruction the same time is accepted
  // below, and the answer names the first trigger.
  expect(await register({ at })).toMatch(/^Error: Duplicate trigger/);
  const second = await register({ at, description: 'E', instruction: 'Do that' });
  expect(second).toContain(`You also have "D" (id: ${first!.id}) for the same occasion`);
  expect(await call('list_triggers')).toContain('next: 2030-01-05T15:00:00+08:00');
  vi.unstubAllEnvs();

  // Who watches a table for a node is woken once, whatever the reason.
  const type = 'event' as const;
  // The tool hands on no origin, hence the direct calls. Here the instructions differ too, "Look"
  // and "Claim", and the second is a duplicate all the same.
  const config = { event: 'table_updated', filters: { tableId: 't' } };
  registerTrigger('a1', { description: 'D', type, config, instruction: 'Look' });
  const watch = { description: 'W', type, config, instruction: 'Claim', origin: 'auto:n1' };
  expect(() => registerTrigger('a1', watch)).toThrow('Duplicate trigger');
});

test('an agent sees and manages its own triggers, and no others', async () => {
  expect(await call('list_triggers')).toBe('You have no triggers registered.');
  await register({ times: ['09:00', '18:30'] });
  const { id } = listTriggers('a1')[0]!;
  expect(await call('pause_trigger', { id })).toBe('Trigger "D" paused.');
  // A paused trigger is listed without a next time.
  expect(await call('list_triggers')).toBe(
    `Your triggers (1):\n- [${id}] "D" — daily at 09:00,18:30 | PAUSED | delivery=intra | fired 0x`,
  );
  const config = { event: 'job_created' };
  // Belongs to the agent a_, so a1 must neither delete it nor see it among its own.
  const foreign = registerTrigger('a_', { description: 'F', type: 'event', instruction: 'I', config });
  expect(await call('delete_trigger', { id: foreign.id })).toBe(
    'Error: that trigger belongs to another agent. You can only manage your own triggers.',
  );
  expect(await call('resume_trigger', { id: 'x' })).toMatch(/^Error: trigger "x" not found\. /);
  expect(await call('resume_trigger', { id })).toBe('Trigger "D" resumed.');
  expect(await call('delete_trigger', { id })).toBe('Trigger "D" deleted.');
  // Without an agent id the list covers everybody: the own trigger is gone, and the foreign one
  // outlived the attempt to delete it.
  expect(listTriggers()).toMatchObject([{ id: foreign.id }]);
});

// In order: a blank id counts as missing, an id with a prefix is still recognised as the sender's
// own, and a path is answered like any agent that doesn't exist.
test.each([
  [{ agent_id: ' ', content: 'Hi' }, 'agent_id is required.'],
  [{ agent_id: 'CrewAI:a1', content: 'Hi' }, 'you cannot send a message to yourself.'],
  [{ agent_id: '../config/x', content: 'Hi' }, 'agent "../config/x" not found.'],
  [{ agent_id: 'a2', content: 'Hi' }, 'agent "a2" not found.'],
])('a message with %j is refused', async (args, refusal) => {
  // Only the beginning of the refusal is compared, as more words may follow it.
  expect(await call('send_agent_message', args)).toContain(`Error: ${refusal}`);
});
