import { mkdirSync, unlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { initDb, queryRun } from '../../../models/db.ts';
import { getTable } from '../../../models/mapTables/tables.ts';
import { AGENTS_DIR } from '../../../storage/personas/index.ts';
import { listTriggers, pauseTrigger, registerTrigger } from '../../hooks/index.ts';
import * as map from '../index.ts';

beforeAll(() => {
  initDb();
  mkdirSync(AGENTS_DIR, { recursive: true });
  for (const id of ['writer', 'filmer']) hire(id);
});
const hire = (id: string) =>
  writeFileSync(join(AGENTS_DIR, `${id}.md`), `---\nid: ${id}\nname: ${id}\n---\n`);

/** Topics are written at one node and filmed at the next. */
let [topicsNode, filmsNode, tableId, stateId] = ['', '', '', ''];
beforeEach(() => {
  for (const table of ['hooks', 'map_links', 'map_businesses', 'map_pipelines', 'map_nodes', 'map_mounts']) {
    queryRun(`DELETE FROM ${table}`);
  }
  const { id } = map.createBusiness({ name: 'Studio' });
  const pipelineId = map.createPipeline(id, { name: 'Films' });
  [topicsNode, filmsNode] = [
    map.createNode(pipelineId, { name: 'Topics' }),
    map.createNode(pipelineId, { name: 'Films' }),
  ];
  const states = [
    'new',
    'writing',
    { value: 'back', branch: true },
    'written',
    { value: 'out', terminal: true },
  ];
  const fields = [{ name: 'Title' }, { name: 'State', type: 'select', options: states }];
  tableId = map.createTable({ nodeId: topicsNode, name: 'Topics', fields }).id;
  stateId = getTable(tableId)!.fields[1]!.id;
});

const mountAgent = (nodeId: string, itemId: string) => map.attachMount({ nodeId, itemType: 'agent', itemId });
const consume = (...states: (string | undefined)[]) =>
  map.setContract(filmsNode, { consumes: states.map(state => ({ tableId, state })) });

test('an agent on duty is woken by the rows that wait at its node', () => {
  const { id, wiring } = mountAgent(topicsNode, 'writer');
  expect(wiring).toEqual({ wired: 1, errors: [], imprecise: [] });
  const [hook] = listTriggers('writer');
  expect(hook).toMatchObject({
    description: '表《Topics》的「State」变成「new」时处理',
    config: { event: 'table_updated', fieldFilters: { [stateId]: 'new' }, filters: { tableId } },
    instruction: expect.stringContaining(
      `参数 table_id=${tableId}、field_id=${stateId}、from_state="new"，不要填写 to_state。`,
    ),
    origin: `auto:${topicsNode}`,
  });

  // The trigger stays the same one and paused, and says at once what holds now.
  pauseTrigger(hook!.id);
  map.updateField(stateId, { options: ['idea', 'writing', 'out'], renamedOptions: { new: 'idea' } });
  expect(listTriggers('writer')).toMatchObject([
    { id: hook!.id, enabled: false, config: { fieldFilters: { [stateId]: 'idea' } } },
  ]);
  map.addField(tableId, { name: 'Kind', type: 'select', options: ['a'] });
  expect(listTriggers('writer')[0]!.description).toBe('订阅表《Topics》的行变更');

  map.detachMount(id);
  expect(listTriggers('writer')).toEqual([]);
});

test('the user decides who takes over the rows of another node, and for which state', () => {
  const take = () => map.wireUpstream(filmsNode, 'filmer', tableId);
  expect(take).toThrow('agent not mounted on this node');
  mountAgent(filmsNode, 'filmer');
  consume('written');
  const coverage = () => map.allStatus()[filmsNode]!.coverage;
  expect(coverage()).toBe('handoff_pending');
  expect(take()).toEqual({ wired: 1, already: false, imprecise: [] });
  expect(coverage()).toBe('automatic');
  expect(listTriggers('filmer')[0]!.instruction).toMatch(
    /^上游节点《Topics》的表《Topics》[\s\S]*不要填写 to_state/,
  );

  pauseTrigger(listTriggers('filmer')[0]!.id);
  expect(take()).toEqual({ wired: 0, already: true, imprecise: [] });
  expect(listTriggers('filmer')[0]!.enabled).toBe(true);

  // The new name of the state holds in the contract, too.
  map.updateField(stateId, { options: ['new', 'ready', 'out'], renamedOptions: { written: 'ready' } });
  expect(map.describeContract(filmsNode)).toMatchObject({
    contract: { consumes: [{ tableId, state: 'ready' }] },
    wiring: [{ auto: false, precise: true, fieldFilters: { [stateId]: 'ready' } }],
  });
  expect(consume('new', 'ready').wiring.imprecise).toEqual([{ agentId: 'filmer', tableId }]);
  expect(map.unwireTable(filmsNode, 'filmer', tableId)).toEqual({ unwired: 1 });
});

test('nobody gets the rows of a state that has taken the name of the one he waited for', () => {
  mountAgent(filmsNode, 'filmer');
  consume('written');
  map.wireUpstream(filmsNode, 'filmer', tableId);
  const own = registerTrigger('writer', {
    ...{ description: 'Refund', type: 'event', instruction: 'Refund' },
    config: { event: 'table_updated', filters: { tableId }, fieldFilters: { [stateId]: 'written' } },
  });
  const state = {
    id: stateId,
    name: 'State',
    options: ['new', 'written'],
    renamedOptions: { out: 'written' },
  };
  map.updateTableSchema(tableId, { name: 'Topics', fields: [state] });
  expect(map.getContract(filmsNode).consumes).toEqual([]);
  expect(listTriggers('filmer')).toEqual([]);
  expect(listTriggers('writer')).toMatchObject([{ id: own.id, enabled: false }]);
});

test('nobody is woken by a hand-off that has ended', () => {
  mountAgent(filmsNode, 'filmer');
  const wakes = () => listTriggers('filmer').map(({ description }) => description);
  consume('written', 'out');
  map.wireUpstream(filmsNode, 'filmer', tableId);
  map.updateField(stateId, { options: ['new', 'out'] });
  expect(wakes()).toEqual(['表《Topics》的「State」变成「out」时处理']);
  map.updateField(stateId, { options: ['new'] });
  expect(wakes()).toEqual([]);

  consume('new');
  map.wireUpstream(filmsNode, 'filmer', tableId);
  consume();
  expect(wakes()).toEqual([]);
  map.deleteTable(tableId);
});

test('an agent who was deleted is on duty nowhere', () => {
  hire('leaver');
  mountAgent(topicsNode, 'leaver');
  unlinkSync(join(AGENTS_DIR, 'leaver.md'));
  expect(map.createTable({ nodeId: topicsNode, name: 'Ideas' }).wiring).toMatchObject({ wired: 0 });
  expect(map.allStatus()[topicsNode]!.coverage).toBe('unconfigured');
  expect(listTriggers('leaver')).toHaveLength(1);
  map.syncExisting();
  expect(listTriggers('leaver')).toEqual([]);
});

test('a node that has moved to another business keeps what its contract says, and nothing else from there', () => {
  consume('written');
  const elsewhere = map.createPipeline(map.createBusiness({ name: 'Elsewhere' }).id, { name: 'Line' });
  map.moveNode(filmsNode, elsewhere);
  expect(consume('out').contract.consumes).toEqual([{ tableId, state: 'out' }]);
  expect(() => map.setContract(filmsNode, { produces: [{ tableId }] })).toThrow('same business');
  expect(consume().contract.consumes).toEqual([]);
  expect(() => consume('out')).toThrow('same business');
});

test('a node hears what it could agree on, until it has or the user has turned it down', () => {
  const suggested = (nodeId: string) =>
    map.describeContract(nodeId).suggestions.map(({ kind, state, reason }) => [kind, state, reason]);
  expect(suggested(topicsNode)).toEqual([['produces', undefined, 'own_table']]);
  expect(suggested(filmsNode)).toEqual([['consumes', 'out', 'upstream']]);
  consume('written');
  expect(suggested(filmsNode)).toEqual([['consumes', 'out', 'upstream']]);
  consume('out');
  expect(suggested(filmsNode)).toEqual([]);
  map.setContract(filmsNode, {
    dismissed: [
      { kind: 'consumes', tableId, state: 'out' },
      { kind: 'x', tableId },
    ],
  });
  expect(suggested(filmsNode)).toEqual([]);

  // Work doesn't come from the films, but a table here names them.
  const { id: refTableId } = map.createTable({ nodeId: filmsNode, name: 'Films' });
  const film = { name: 'Film', type: 'relation', refTableId };
  map.createTable({ nodeId: topicsNode, name: 'Ideas', fields: [film] });
  expect(suggested(topicsNode)).toEqual([
    ['produces', undefined, 'own_table'],
    ['produces', undefined, 'own_table'],
    ['consumes', null, 'relation'],
  ]);
});

test('the map counts what waits, what is under way, and what has gone on lately', () => {
  for (const state of ['new', 'written', 'written', 'back', 'out', null]) {
    map.createRow(tableId, { [stateId]: state });
  }
  consume('written');
  const status = map.allStatus();
  expect([status[topicsNode]!.active, status[filmsNode]!.pending]).toEqual([3, 2]);
  expect(map.describeContract(topicsNode).status.tables).toEqual([
    {
      tableId,
      name: 'Topics',
      rowCount: 6,
      dist: { new: 1, written: 2, back: 1, out: 1, '': 1 },
      active: 3,
    },
  ]);
  const old = `UPDATE map_table_rows SET updated_at = datetime('now', '-10 days') WHERE id = ?`;
  queryRun(old, [map.listRows(tableId, { filters: { [stateId]: 'written' } })[0]!.id]);
  const way = { from: topicsNode, to: filmsNode };
  expect([map.flow(), map.flow(11)]).toEqual([[{ ...way, count: 1 }], [{ ...way, count: 2 }]]);
  expect(map.edgeContract(topicsNode, filmsNode)).toMatchObject({
    flow: 1,
    handoffs: [{ state: 'written', count: 2, sampleRows: [{ title: expect.any(String) }, {}] }],
  });
});
