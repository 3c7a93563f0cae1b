// @vitest-environment jsdom
import { mount } from '@vue/test-utils';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { nextTick } from 'vue';
import type { BusinessEntry, MapMount, NodeEntry } from '../../../server/shared/records/map.ts';
import { clientI18n, loadLaterTexts, setClientLocale } from '../../shared/i18n.ts';
import BusinessLayers from './BusinessLayers.vue';

// Texts are compared in English, so the locale has to be set before the first mount.
beforeAll(async () => {
  await loadLaterTexts();
  setClientLocale('en-US');
});
// One test switches to fake timers; without this, those after it would wait on a clock that stands
// still.
afterEach(() => vi.useRealTimers());

type Fields = Partial<Omit<NodeEntry, 'mounts'>> & { mounts?: string[]; contract?: object };

/** Mounts are written as `agent:agent-001`, with an alias behind a blank. */
function node(id: string, { mounts = [], contract, ...fields }: Fields = {}): NodeEntry {
  // `agent:agent-001 Iris` gives the type agent, the id agent-001 and the alias Iris; without a
  // blank the alias is null.
  const records = mounts.map(text => {
    const [, item_type, item_id, alias = null] = /^(\w+):(\S+)(?: (.+))?$/.exec(text)!;
    return { id: `${id} ${text}`, node_id: id, item_type, item_id, alias } as MapMount;
  });
  const contract_json = contract ? JSON.stringify(contract) : null;
  // The other fields come after contract_json, so a test can pass an unreadable contract as text
  // in its place.
  return { id, name: `Node ${id}`, contract_json, ...fields, mounts: records } as NodeEntry;
}

const business = (...nodes: NodeEntry[]) =>
  ({
    id: 'b',
    name: 'B',
    color: null,
    pipelines: [{ id: 'p', name: 'P', nodes }],
  }) as unknown as BusinessEntry;
const table = (id: string, node_id: string) => ({
  id,
  name: `Table ${id}`,
  node_id,
  nodeName: '',
  pipeName: '',
  producer: [],
  consumers: [],
});

const show = (props: InstanceType<typeof BusinessLayers>['$props']) =>
  mount(BusinessLayers, { props, global: { plugins: [clientI18n] } });
type Shown = ReturnType<typeof show>;
const cards = (shown: Shown, selector: string) => shown.findAll(selector).map(card => card.text());
/**
 * Looks for the exact text, and fails when no button has it.
 */
const press = (shown: Shown, name: string) =>
  shown
    .findAll('.item__open')
    .find(button => button.text() === name)!
    .trigger('click');

// The mounts say agent-001 and the list says CrewAI:agent-001; they have to be matched through the
// pure id.
test('an asset on several nodes is one, and known by its bare id', () => {
  const shown = show({
    business: business(
      node('1', { mounts: ['agent:agent-001', 'workflow:gone'] }),
      node('2', { mounts: ['agent:agent-001 Iris'] }),
    ),
    agents: [{ id: 'CrewAI:agent-001', pureId: 'agent-001', name: 'Editor', role: 'Writes', status: 'busy' }],
  });
  // Three mounts, two of them of the same agent, make two assets.
  expect(shown.text()).toContain('2 independent assets · 3 usages');
  // The texts of a card run together here: the initial, the name, the type with the role, and the
  // usage. The alias Iris on the second node doesn't replace the name Editor that the first mount
  // led to.
  expect(cards(shown, '.thing')).toEqual([
    'EEditorAgent · WritesUsed by 2 nodes',
    'WWorkflowWorkflowAsset is missing',
  ]);
  // The agent is busy, and both nodes that have it show so.
  expect(shown.findAll('.avatar .dot--run')).toHaveLength(2);
});

// Only a scheduled node shows its `when`; for the other states the text comes from the state
// itself, whatever language `when` is in. An idle node says what its coverage is instead.
test.each([
  ['a step', { status: 'running', when: '进行中', currentStep: 2, totalSteps: 5 }, 'Running · 2/5'],
  ['a state', { status: 'awaiting', when: '待收尾' }, 'Awaiting closeout'],
  ['its time', { status: 'scheduled', when: 'Every day' }, 'Every day'],
  ['a schedule without a name', { status: 'scheduled', when: '' }, 'Scheduled'],
  ['who would work', { status: 'idle', when: '' }, 'Flow execution'],
])('the card of a node says %s', (_what, overview, text) => {
  const shown = show({
    business: business(node('1')),
    overview: { 1: { returnToAgentId: null, ...overview } as never },
    contractStatus: { 1: { pending: 0, active: 0, suggestFrom: {}, coverage: 'flow' } },
  });
  expect(shown.find('.lines__state').text()).toBe(text);
});

test('a node says which tables it takes rows from and which it fills', () => {
  // Table a is both made at node 1 and named as its product, yet it may be listed only once. The
  // id gone belongs to no table.
  const contract = {
    consumes: [{ tableId: 'c', state: 'Ready' }, { tableId: 'gone' }],
    produces: [{ tableId: 'a' }, { tableId: 'b' }],
  };
  // The contract of node 2 can't be parsed; it has to count as empty rather than break the view.
  const shown = show({
    business: business(node('1', { contract }), node('2', { contract_json: '{' })),
    tables: [table('a', '1'), table('b', 'x'), table('c', 'x')],
  });
  const lines = shown
    .findAll('.lines > b')
    .map(label => `${label.text()}: ${label.element.nextElementSibling?.textContent}`);
  // Two lines in all, so node 2 shows neither label.
  expect(lines).toEqual(['In: Table c (Ready), Unknown table', 'Out: Table a, Table b']);
});

test('what belongs to the selection stands out on every layer, until another node is open', async () => {
  const shown = show({
    business: business(
      node('1', { mounts: ['agent:a'] }),
      node('2', { contract: { consumes: [{ tableId: 't' }] } }),
      node('3'),
    ),
    tables: [table('t', '1')],
    policies: [{ nodeId: '1', dataRefId: 'r', mode: 'required' } as never],
    refs: [{ id: 'r', kind: 'kb', ref_id: 'd', alias: 'Rules' } as never],
  });
  await press(shown, 'Table t');
  // The event carries the node that the table was made at, not one that takes rows from it.
  expect(shown.emitted('open-table')).toEqual([[{ tableId: 't', nodeId: '1' }]]);
  // The two related items are node 1, where the table was made, and node 2, which consumes it.
  expect(shown.text()).toContain('Selected “Table t” · 2 related items highlighted');
  expect(shown.findAll('.node').map(card => card.classes('related'))).toEqual([true, true, false]);
  // Only the arrow between the two related nodes is lit; the one on to node 3 isn't.
  expect(shown.findAll('.give').map(arrow => arrow.classes('give--hot'))).toEqual([true, false]);

  // Opening a node takes the place of the selected table.
  await shown.setProps({ selectedNodeId: '1' });
  expect(shown.text()).toContain('Selected “Node 1” · 3 related items highlighted');
  await press(shown, 'Rules');
  // The selected reference disappears, so the selection has to fall back to the node that is still
  // open.
  await shown.setProps({ refs: [] });
  expect(shown.text()).toContain('Selected “Node 1”');
});

test('a delivery is seen for a while on its way to the next node', async () => {
  vi.useFakeTimers();
  const shown = show({ business: business(node('1'), node('2'), node('3')) });
  const deliver = (nodeId: string) => shown.setProps({ deliveryPulse: { nodeId, executionId: 'e' } });
  // Counts from 1, to match the node ids; 0 means that no node is marked, as findIndex then gives
  // -1.
  const reached = () => shown.findAll('.node').findIndex(card => card.classes('node--delivered')) + 1;

  await deliver('2');
  // The pulse names the node that delivers, and the mark appears on the one after it.
  expect(reached()).toBe(3);
  vi.advanceTimersByTime(1000);
  // A second delivery comes before the mark of the first has run out, and has to start the time
  // anew.
  await deliver('1');
  vi.advanceTimersByTime(1000);
  await nextTick();
  // This is 2000 ms after the first delivery but 1000 ms after the second, so a timer left over
  // from the first would have cleared the mark.
  expect(reached()).toBe(2);
  vi.advanceTimersByTime(400);
  await nextTick();
  // At 1400 ms after the second delivery the mark is gone.
  expect(reached()).toBe(0);
  // Node 3 is the last of its pipeline, so there is no node to mark.
  await deliver('3');
  expect(reached()).toBe(0);
});

test('a reference is missing only when the list of its kind could be read', async () => {
  const refs = [{ id: 'r', kind: 'kb', ref_id: 'd', alias: 'Rules' }] as never;
  // The list of this kind failed to load, so a name not found there proves nothing.
  const shown = show({ refs, refNameErrors: { kb: true } });
  expect(shown.text()).not.toContain('(missing)');
  await shown.setProps({ refNameErrors: {} });
  expect(shown.text()).toContain('(missing)');
  await shown.find('[title="Remove from data layer"]').trigger('click');
  expect(shown.emitted('remove-ref')).toEqual([refs]);
  // The button lies on a card that can be selected; pressing it must not select the card as well.
  expect(shown.find('.thing[aria-current]').exists()).toBe(false);
});

test('a business that is only read has nothing that changes it', () => {
  const shown = show({ business: business(node('1'), node('2')), readOnly: true });
  // Opening a node stays possible, since that changes nothing.
  expect(shown.findAll('button:enabled').map(button => button.text())).toEqual(['Node 1', 'Node 2']);
});

test('Tab reaches one node of a pipeline, with what belongs to it, and the arrow keys the others', async () => {
  const shown = show({ business: business(node('1'), node('2'), node('3')) });
  // Focus only works on elements that are in the document.
  document.body.append(shown.element);
  // Names each element that Tab can reach by its node; an arrow between nodes lies in none and is
  // called arrow.
  const stops = () =>
    shown
      .findAll<HTMLElement>('.node button, .give')
      .filter(({ element }) => element.tabIndex === 0)
      .map(({ element }) => element.closest('.node')?.querySelector('.item__open')?.textContent ?? 'arrow');
  const press = async (key: string) => {
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
    await nextTick();
    return document.activeElement!.textContent!.trim();
  };
  expect(stops()).toEqual(['Node 1', 'Node 1']);
  shown.find<HTMLElement>('.item__open').element.focus();
  expect(await press('ArrowRight')).toBe('Node 2');
  // The tab stop moves along with the focus, and the arrow leading to node 2 now belongs to it.
  expect(stops()).toEqual(['arrow', 'Node 2', 'Node 2']);
  shown.find<HTMLElement>('.give').element.focus();
  // From the arrow between nodes 1 and 2, left leads to node 1.
  expect(await press('ArrowLeft')).toBe('Node 1');
  expect(await press('End')).toBe('Node 3');
  // At the end the focus stays where it is instead of going round to the first node.
  expect(await press('ArrowRight')).toBe('Node 3');
  shown.unmount();
});
