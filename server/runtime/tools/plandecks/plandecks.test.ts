/*
 * Exercises the Plandeck tools through an agent's calls and checks the answers against the stored
 * card and the broadcast events. The first test creates PD-001 and changes it; the table of
 * refusals then works on that same card, so the order of the tests matters. All of them share one
 * database and one list of events.
 */
import { beforeAll, expect, test } from 'vitest';
import { agentTools } from '../../../../testing/agentTools.ts';
import { addListener } from '../../../events/sse.ts';
import { initDb } from '../../../models/db.ts';
import { writeAgentMd } from '../../../storage/personas/index.ts';
import { getPlandeck } from '../../../storage/plandecks/index.ts';

beforeAll(() => {
  initDb();
  // Handing a card to another agent needs a persona on record, since agentOf refuses a foreign id
  // that readAgentMd doesn't find.
  writeAgentMd({ id: 'agent-007', name: 'Bond', backstory: '', experience: '' });
});

const { call } = agentTools({ tools: ['read_skill'] });
const events: unknown[] = [];
addListener((event, data) => events.push([event, data]));

test('an agent writes a card, changes a part of it and reads it back', async () => {
  expect(await call('list_agent_plandecks')).toBe('No Plandecks found.');
  const workflow_json = JSON.stringify([{ title: 'Collect', description: 'd' }]);
  // The title has to end up as the step's name, and the missing agent and category as the caller's
  // a1 and general.
  expect(await call('create_plandeck', { id: 'PD-001', name: 'Report', tags: 'a,,b', workflow_json })).toBe(
    "Plandeck 'PD-001' created successfully.",
  );
  const step = { action: '', tool: '', input: '', output: '', checkpoint: '' };
  const workflow = [{ index: 1, name: 'Collect', description: 'd', ...step }];
  expect(getPlandeck('PD-001')).toMatchObject({
    agent: 'a1',
    category: 'general',
    tags: ['a', '', 'b'],
    workflow,
  });

  // The prefix goes before the agent is looked up and stored. The workflow isn't given here, so
  // the card read back must still have it.
  await call('update_plandeck', { id: 'PD-001', tags: 'a,,b', agent: 'CrewAI:agent-007' });
  const card = JSON.parse(await call('list_agent_plandecks', { plandeck_id: 'PD-001' }));
  expect(card).toMatchObject({ name: 'Report', tags: ['a', 'b'], agent: 'agent-007', workflow });
  // The update event carries a name only if the call gave one, hence the bare id.
  expect(events).toEqual([
    ['plandeck_created', { id: 'PD-001', name: 'Report' }],
    ['plandeck_updated', { id: 'PD-001' }],
  ]);
  const listed = '- PD-001: Report（无描述）';
  expect(await call('list_agent_plandecks', { agent_id: 'crewai:agent-007' })).toBe(listed);
  // The card now belongs to agent-007. The caller a1 needs no persona to be told that it has none.
  expect(await call('list_agent_plandecks', { agent_id: 'a1' })).toBe('No Plandecks found for agent a1.');
});

test.each([
  ['create_plandeck', { id: 'PD-001', name: 'X' }, 'Error creating Plandeck: Plandeck PD-001 already exists'],
  ['update_plandeck', { id: 'PD-009' }, 'Error updating Plandeck: Plandeck PD-009 not found'],
  ['update_plandeck', { id: 'PD-001', workflow_json: '{"steps": []}' }, 'workflow_json must be a JSON array'],
  ['update_plandeck', { id: 'PD-001', workflow_json: '["Collect"]' }, 'workflow_json must be a JSON array'],
  [
    'update_plandeck',
    { id: 'PD-001', conventions_json: '{"output": ["short"]}' },
    'conventions_json must be',
  ],
  ['update_plandeck', { id: 'PD-001', steps: '[]' }, 'Error: there is no steps. Arguments: id, name, '],
  ['update_plandeck', { id: 'PD-001', resources_json: '[' }, 'Error updating Plandeck: resources_json: '],
  ['list_agent_plandecks', { plandeck_id: 'PD-009' }, 'Error: Plandeck not found: PD-009'],
  ['list_agent_plandecks', { plandeck_id: '../x' }, 'Error listing Plandecks: Invalid ID: path traversal'],
])('%s refuses %j', async (name, args, refusal) => {
  // A refusal must leave the card as it was, even where other arguments of the call were valid.
  const before = getPlandeck('PD-001');
  expect(await call(name, args)).toContain(refusal);
  expect(getPlandeck('PD-001')).toEqual(before);
});
