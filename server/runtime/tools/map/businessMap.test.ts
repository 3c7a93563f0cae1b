/*
 * Plays an agent that builds and works in a business map, and checks the very words that the tools
 * answer. The calls go through agentTools to a database that is set up once and not cleared
 * between tests, so what one test makes is there for the next. Ids are read out of the answers and
 * fed into later calls, which is why the steps within a test can't be reordered. The last tests
 * check that refused calls leave the map as it was, and which tools a run at a node gets.
 */
import { beforeAll, expect, test } from 'vitest';
import { agentTools } from '../../../../testing/agentTools.ts';
import { playTurn } from '../../../../testing/scriptedTurn.ts';
import { addListener } from '../../../events/sse.ts';
import { initDb } from '../../../models/db.ts';
import { writeAgentMd } from '../../../storage/personas/index.ts';

const { call, names } = agentTools();
/**
 * For tools that answer with pure JSON. An answer such as "Error: …" makes JSON.parse throw, so
 * the test fails at the call itself.
 */
const ask = async (name: string, args: object = {}): Promise<any> => JSON.parse(await call(name, args));
/** The id at the end of an answer, or of its first line. */
const make = async (name: string, args: object): Promise<string> =>
  /id: (\S+)/.exec(await call(name, args))?.[1] ?? '';

// The database has to be there before a tool reads the map. The agent is the one that the first
// test mounts as item_id 'writer'.
beforeAll(() => {
  initDb();
  writeAgentMd({ id: 'writer', name: 'Writer', backstory: '', experience: '' });
});

test('an agent builds a small business, and works in it', async () => {
  // Holds just while the map is empty, so no test that creates a business may run before this one.
  expect(await call('list_businesses')).toMatch(/^No businesses/);
  // Covers the forms a plan may take: a name with spaces around it, a node as text, a blank node,
  // a node as a record, and a pipeline without nodes. Of the three entries in Films two nodes
  // remain, Topics and Shots.
  const plan = [
    { name: ' Films ', nodes: ['Topics', ' ', { name: 'Shots', description: 'Films them' }] },
    { name: 'Sales' },
  ];
  const built = await call('create_business', { name: 'Studio', pipelines_json: JSON.stringify(plan) });
  expect(built).toMatch(/^Business 'Studio' created with id: \S+\n\{/);
  // The JSON starts after the first line; JSON.parse skips the line break that is still in front
  // of it.
  const { pipelines } = JSON.parse(built.slice(built.indexOf('\n')));
  const [topics, shots] = pipelines[0].nodes.map(({ id }: any) => id);

  // Only 'done' is terminal. The reminder further down, when the row leaves that state, depends on
  // it.
  const states = ['new', 'writing', { value: 'done', terminal: true }];
  const fields = [{ name: 'Title' }, { name: 'State', options: states }];
  const table = { node_id: topics, name: 'Topics', fields_json: JSON.stringify(fields) };
  const tableId = await make('create_table', table);
  // The relation points back to Topics. Through it the row that is spawned later gets to know the
  // row it came from.
  const shotFields = JSON.stringify([{ name: 'Topic', type: 'relation', ref_table_id: tableId }]);
  const shotsId = await make('create_table', { node_id: shots, name: 'Shots', fields_json: shotFields });
  const consumes_json = JSON.stringify([{ table_id: tableId, state: 'done' }]);
  // Compared as a whole, so it also shows that no warning follows: 'done' is a state of Topics.
  // The input says table_id, the stored contract tableId.
  expect(await call('set_node_contract', { node_id: shots, consumes_json })).toBe(
    `Contract set for node ${shots}: {"consumes":[{"tableId":"${tableId}","state":"done"}],"produces":[],"dismissed":[]}`,
  );
  const mount = { node_id: topics, item_type: 'agent', item_id: 'writer' };
  await make('attach_mount', mount);
  expect(await call('attach_mount', mount)).toBe('Error: 该条目已挂载到这个环节');
  // toMatchObject lets further keys such as ids pass, but arrays must have the same length, so a
  // blank node that was kept would fail here.
  expect((await ask('list_businesses')).businesses).toMatchObject([
    {
      name: 'Studio',
      pipelines: [
        {
          name: 'Films',
          nodes: [
            { name: 'Topics', mounts: [{ item_id: 'writer' }], tables: [{ id: tableId, row_count: 0 }] },
            { name: 'Shots', description: 'Films them' },
          ],
        },
        { name: 'Sales', nodes: [] },
      ],
    },
  ]);

  // Values of rows are keyed by field id and not by field name, so the ids are needed from here
  // on.
  const [{ fields: made }] = await ask('list_node_tables', { node_id: topics });
  const [title, state] = made.map(({ id }: any) => id);
  // An unknown state is no refusal: the contract is set, and a warning lists the states there are.
  // The next call puts 'done' back, which the end of this test needs.
  const waiting = JSON.stringify([{ table_id: tableId, state: 'ready' }]);
  expect(await call('set_node_contract', { node_id: shots, consumes_json: waiting })).toMatch(
    /\nNo row will come: the table 《Topics》 has no state 「ready」\. It has: 「new」, 「writing」, 「done」\.$/,
  );
  await call('set_node_contract', { node_id: shots, consumes_json });
  const row = await make('add_table_row', {
    table_id: tableId,
    values_json: { [title]: 'Cats', [state]: 'new' },
  });
  const fieldsById = `Its fields by id: ${title} (Title), ${state} (State: new | writing | done)`;
  // One call uses a field name in place of its id, the other a value outside the options. Both
  // answers must list the ids and options, with which a model can correct itself.
  for (const [tool, args, fault] of [
    [
      'add_table_row',
      { table_id: tableId, values_json: { Title: 'Cats' } },
      'adding row: unknown field: Title',
    ],
    [
      'update_table_row',
      { row_id: row, values_json: { [state]: 'ready' } },
      'updating row: field "State" value not in options: ready',
    ],
  ] as const) {
    const wrong = await call(tool, args);
    expect(wrong).toBe(`Error ${fault}. ${fieldsById}`);
  }
  // Case counts in options: 'New' is not 'new'. The answer says so, where a bare empty result
  // would look as if no row was waiting.
  expect(await call('list_table_rows', { table_id: tableId, filters_json: { [state]: 'New' } })).toBe(
    'No rows found. "State" has no option "New". It has: new, writing, done.',
  );
  const claim = { table_id: tableId, field_id: state, from_state: 'new', to_state: 'writing' };
  // The first claim moves the only row from 'new' to 'writing'. The second runs after it, as array
  // entries are evaluated in order, and finds none left.
  const claimed = { claimed: 1, rows: [{ id: row, values: { [title]: 'Cats', [state]: 'writing' } }] };
  expect([await ask('claim_table_rows', claim), await ask('claim_table_rows', claim)]).toEqual([
    claimed,
    { claimed: 0, rows: [] },
  ]);
  // Listening starts only now and stops before the check, so the list holds the events of this one
  // transition. `void` drops the number that push returns.
  const events: unknown[] = [];
  const stop = addListener((event, data) => void events.push([event, data]));
  const move = { row_id: row, set_json: { [state]: 'done' }, spawn_json: { table_id: shotsId } };
  expect(await call('transition_table_row', move)).toMatch(
    /^Transition done on row \S+; spawned row: \S+\.$/,
  );
  stop();
  // Two events in this order, the change before the new row. spawn_json gave no values, yet Topic
  // holds the id of the row that was moved.
  expect(events).toMatchObject([
    ['table_updated', { action: 'row_transition', actor: 'agent:a1', fieldValues: { [state]: 'done' } }],
    ['table_updated', { action: 'row_created', tableId: shotsId, values: { Topic: row } }],
  ]);
  // Leaving a terminal state is done but brings a reminder. The row is now in 'new', and is the
  // one counted as (1) below.
  expect(await call('update_table_row', { row_id: row, values_json: { [state]: 'new' } })).toBe(
    `Row ${row} updated.\n契约提醒：「State」从终态「done」改为「new」。如非有意，请检查并修正。`,
  );
  // This list drops all the former states at once, so two warnings come: for the row still in
  // 'new', and for Shots, which waits for 'done'.
  const hold = await call('update_table_field', { field_id: state, options_json: '["on hold"]' });
  expect(hold).toMatch(
    /^Field \S+ updated\.\nRows are left in states .*: 「new」 \(1\)\. options_json replaces all/,
  );
  expect(hold).toMatch(/\nNodes wait for states .*: Shots \(\S+\) 「done」\./);
  // A plain list, sent again after 'done' was marked terminal. The mark must survive it, as the
  // check of the options shows; the null name counts as not given.
  const options_json = '["new","on hold","done"]';
  await call('update_table_field', { field_id: state, options_json });
  const marked = JSON.stringify(['new', { value: 'done', terminal: true }]);
  await call('update_table_field', { field_id: state, options_json: marked });
  expect(await call('update_table_field', { field_id: state, options_json, name: null })).toBe(
    `Field ${state} updated.`,
  );
  const [{ fields: now }] = await ask('list_node_tables', { node_id: topics });
  expect(now[1].options).toEqual([{ value: 'new' }, { value: 'on hold' }, { value: 'done', terminal: true }]);
  // The contract of Shots outlives the field, so the deletion has to tell which node now waits in
  // vain.
  expect(await call('delete_table_field', { field_id: state })).toMatch(
    /^Field \S+ deleted\.\nNodes wait for states that the table no longer has: Shots \(\S+\) 「done」\./,
  );
});

// 12345678901234567 lies beyond 9007199254740991, up to which a JavaScript number holds every
// integer. JSON.parse would make it 12345678901234568, so the JSON is written here as text.
test('an order number is written with all its digits, or not at all', async () => {
  const plan = JSON.stringify([{ name: 'Orders', nodes: ['Desk'] }]);
  const built = await call('create_business', { name: 'Post', pipelines_json: plan });
  const node_id = JSON.parse(built.slice(built.indexOf('\n'))).pipelines[0].nodes[0].id;
  const fields_json = JSON.stringify([{ name: 'Order' }, { name: 'Amount', type: 'number' }]);
  const table_id = await make('create_table', { node_id, name: 'Orders', fields_json });
  const [{ fields }] = await ask('list_node_tables', { node_id });
  const [order, amount] = fields.map(({ id }: any) => id);
  const add = (values_json: unknown) => call('add_table_row', { table_id, values_json });

  // The small amount has many digits but only two that count, so it fits a number and must not be
  // refused. The order number has to arrive as text.
  await add(`{"${order}": 12345678901234567, "${amount}": -0.0000000000000012}`);
  expect(await ask('list_table_rows', { table_id, limit: 0 })).toMatchObject([
    { values: { [order]: '12345678901234567', [amount]: -0.0000000000000012 } },
  ]);
  const found = { table_id, filters_json: `{"${order}": 12345678901234567}` };
  expect(await call('list_table_rows', found)).toContain('12345678901234567');
  // Models also send the JSON as the value itself.
  const args = `{"table_id":"${table_id}","filters":{"${order}":12345678901234567}}`;
  // A played turn carries the arguments as raw text. An object given to `call` would hold the
  // rounded number from the start.
  const { log } = await playTurn([[{ call: 'list_table_rows', args }], 'Done.'], {
    prepare: ctx => void agentTools(null, ctx),
  });
  expect(log.find(event => event.type === 'tool/result')?.content).toContain('12345678901234567');
  // A number field can't hold all these digits, so the value is refused and not rounded.
  expect(await add(`{"${amount}": 12345678901234567}`)).toContain('use a text field');
  // Its last digits are gone already.
  expect(await add({ [order]: Number('12345678901234567') })).toContain('stands in quotes');
});

test('an agent that moves a node to another business hears which tables stay behind', async () => {
  const plan = JSON.stringify([{ name: 'Line', nodes: ['Desk'] }]);
  // Both businesses use the same plan, as pipeline names need to be unique only within one
  // business.
  const open = async (name: string) => {
    const built = await call('create_business', { name, pipelines_json: plan });
    const [pipeline] = JSON.parse(built.slice(built.indexOf('\n'))).pipelines;
    return { id: /id: (\S+)/.exec(built)![1], pipeline_id: pipeline.id, node_id: pipeline.nodes[0].id };
  };
  const [shop, bank] = [await open('Shop'), await open('Bank')];
  const { node_id } = shop;
  const table = await make('create_table', { node_id, name: 'Sales', fields_json: '[{"name":"Title"}]' });
  const move = ({ pipeline_id }: typeof shop) => call('move_node', { node_id, pipeline_id, index: 0 });
  const moved = ({ pipeline_id }: typeof shop) =>
    `Node ${node_id} moved to pipeline ${pipeline_id} at index 0.`;
  // The node goes to Bank while its table still belongs to Shop. On the way back the two match
  // again, and the further line is gone.
  expect(await move(bank)).toBe(
    `${moved(bank)}\nIts tables stay in their business: 《Sales》 (${table}) in 「Shop」 (${shop.id}).`,
  );
  expect(await move(shop)).toBe(moved(shop));
});

// Each entry is a tool, its arguments and a part of the answer. "Error: " alone leads a refusal in
// the tool's own words; "Error creating business: " and the like lead errors thrown from deeper
// down. 'P' and 'P ' clash because names are trimmed first.
test.each<[string, object, string]>([
  [
    'create_business',
    { name: 'A', pipelines_json: '[{"name":"P","nodes":[5]}]' },
    'Error: pipeline nodes must be an array of names',
  ],
  [
    'create_business',
    { name: 'A', pipelines_json: '[{"name":"P"},{"name":"P "}]' },
    'Error: duplicate pipeline name 「P」',
  ],
  ['create_business', { name: 'A', pipelines_json: '[' }, 'Error creating business: pipelines_json: '],
  [
    'create_node',
    { name: 'A', pipeline_id: 'p' },
    'Error: pipeline not found: p. Use list_businesses to find pipeline ids.',
  ],
  [
    'move_node',
    { node_id: 'n', pipeline_id: 'p', index: 0 },
    'Error moving node: node or target pipeline not found',
  ],
  [
    'create_table',
    { node_id: 'n', name: 'T', fields_json: '[{"name":"F"}]' },
    'Error creating table: node not found: n',
  ],
  [
    'create_table',
    { node_id: 't:node:k', name: 'T', fields_json: '[]' },
    'Error: Team twin shells are read-only',
  ],
  ['claim_table_rows', { table_id: 't:table:k' }, 'Error: Team table execution requires'],
  ['add_table_row', { table_id: 't', values_json: '{}' }, 'Error adding row: table not found: t'],
  ['add_table_row', { table_id: 't' }, 'Error: values_json required: a JSON object'],
  [
    'update_table_field',
    { field_id: 'f', type: 'number' },
    'Error: there is no type. Arguments: field_id, name, ',
  ],
  [
    'run_table_rows',
    { table_id: 't', job_id: 'j', input_mapping_json: '{}' },
    'Error starting batch: job not found: j',
  ],
])('%s with %j is answered with %s', async (name, args, answer) => {
  // The listing before and after must be equal, so a plan that fails halfway may not leave a
  // business behind.
  const before = await call('list_businesses');
  expect(await call(name, args)).toContain(answer);
  expect(await call('list_businesses')).toBe(before);
});

test('a turn for a run at a node has the knowledge of that run, and no other', () => {
  // kb_read is missing from such a run even though `tools` names it; map_knowledge_read takes its
  // place. The tools for tables and the map are there without being named.
  const scoped = agentTools({ tools: ['kb_read'] }, undefined, {
    executionId: 'e',
    nodeId: 'n',
    caller: 'execution',
  }).names();
  const hidden = names().filter(name => !scoped.includes(name));
  expect(hidden).toEqual(expect.arrayContaining(['kb_read', 'kb_search', 'attach_node_knowledge']));
  expect(scoped).toEqual(
    expect.arrayContaining(['map_knowledge_read', 'claim_table_rows', 'list_businesses']),
  );
  expect(names()).not.toContain('map_knowledge_read');
});
