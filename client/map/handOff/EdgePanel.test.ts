// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { h } from 'vue';
import type { HandOffCard, NodeContract, WiringEntry } from '../../../server/shared/records/map.ts';
import { api } from '../../shared/api/index.ts';
import { clientI18n, loadLaterTexts, setClientLocale } from '../../shared/i18n.ts';
import { useToast } from '../../shared/toast.ts';
import { loadWhileShown } from '../loaded.ts';
import EdgePanel from './EdgePanel.vue';

const from = { id: 'n1', name: 'Choose' };
const to = { id: 'n2', name: 'Order' };
const wired = vi.spyOn(api, 'wireMapNode').mockResolvedValue({} as never);
const saved = vi.spyOn(api, 'putMapNodeContract');
/**
 * The mocked API reads `card` and `contract` at each call, so a test changes what the server
 * answers by assigning to them.
 */
let card: HandOffCard;
let contract: NodeContract;

beforeAll(async () => {
  await loadLaterTexts();
  setClientLocale('en-US');
  vi.spyOn(api, 'getMapEdgeContract').mockImplementation(async () => card);
  vi.spyOn(api, 'getMapNodeContract').mockImplementation(async () => ({ contract }) as never);
});
// For `wired` it is enough to forget the calls, as its answer never changes. `saved` is reset and
// given its answer again, because one test makes it fail.
beforeEach(() => {
  wired.mockClear();
  saved.mockReset().mockResolvedValue({ wiring: { errors: [] } } as never);
  contract = { consumes: [{ tableId: 't', state: 'new' }], produces: [], dismissed: [] };
});

/**
 * A subscription that is switched on and precise, unless `more` says otherwise, as it is spread
 * last.
 */
const subscription = (agentId: string, more: Partial<WiringEntry> = {}) =>
  ({ tableId: 't', agentId, enabled: true, precise: true, ...more }) as WiringEntry;

/**
 * Puts one hand-off of table "t" in the state "new" on the card, with the given wiring, and mounts
 * the panel.
 */
async function show(...wiring: WiringEntry[]) {
  const stateOptions = ['new', 'sold'].map(value => ({ value, meaning: '', terminal: false, branch: false }));
  const handOff = { tableId: 't', tableName: 'Tents', state: 'new', count: 0, sampleRows: [], stateOptions };
  card = { from, to, handoffs: [handOff], suggestions: [], wiring, flow: 0, contract };
  return showCard();
}

async function showCard(more: { isApart?: boolean } = {}) {
  const agents = ['ann', 'ben'].map(pureId => ({ pureId, name: pureId }));
  const map = mount(
    {
      // The panel is mounted below a parent that calls loadWhileShown in its setup, so the wrapper
      // is what gets mounted and the panel is looked up in it.
      setup() {
        loadWhileShown();
        return () => h(EdgePanel, { from, to, agents, ...more });
      },
    },
    { global: { plugins: [clientI18n] } },
  );
  // Lets the mocked answers arrive before the panel is handed to the test.
  await flushPromises();
  return map.getComponent(EdgePanel);
}

// The last column lists the calls that one click makes. A paused trigger counts as nobody being
// told, and the click then wires "ann", the first of the agents, not the paused "ben". Where
// several are told, each of them is switched off.
test.each([
  ['nobody is told', [], false, [['ann']]],
  ['a trigger is paused', [subscription('ben', { enabled: false })], false, [['ann']]],
  [
    'several are told',
    [subscription('ann'), subscription('ben')],
    true,
    [
      ['ann', false],
      ['ben', false],
    ],
  ],
])('where %s, the tick box says so and turns it round', async (_what, wiring, isTicked, calls) => {
  const panel = await show(...wiring);
  const box = panel.get<HTMLInputElement>('input[type="checkbox"]');
  expect(box.element.checked).toBe(isTicked);
  await box.trigger('click');
  await flushPromises();
  // Where a row gives no second value, `on` is undefined, and toEqual takes that as equal to a
  // call without `on`.
  expect(wired.mock.calls).toEqual(calls.map(([agentId, on]) => ['n2', { agentId, tableId: 't', on }]));
  expect(panel.emitted('changed')).toHaveLength(1);
});

// An imprecise subscription warns only while it is switched on and no precise one stands beside
// it.
test('only an agent that every change of the table wakes is worth a warning', async () => {
  const warning = 'still a whole-table notification';
  const imprecise = subscription('ann', { precise: false });
  expect((await show(imprecise)).text()).toContain(warning);
  expect((await show(imprecise, subscription('ben'))).text()).not.toContain(warning);
  expect((await show({ ...imprecise, enabled: false })).text()).not.toContain(warning);
});

test('the contract is changed as it stands, and a refusal is told', async () => {
  const panel = await show();
  // Replaced after the panel was drawn, as if an agent had changed it meanwhile. The save must
  // keep this entry and add the user's state, and pass on the contract as just read for
  // comparison.
  contract = { ...contract, produces: [{ tableId: 'by an agent' }] };
  await panel.get('select').setValue('sold');
  await flushPromises();
  const changed = { ...contract, consumes: [{ tableId: 't', state: 'sold' }] };
  expect(saved).toHaveBeenCalledWith('n2', changed, contract);

  // From here on saving fails. The one 'changed' is still that of the first save, and the button
  // can be used again.
  saved.mockRejectedValue(new Error('Not yours'));
  await panel.get('.link--danger').trigger('click');
  await flushPromises();
  expect(useToast().toasts.value.map(({ message }) => message)).toEqual(['Not yours']);
  expect(panel.emitted('changed')).toHaveLength(1);
  expect(panel.get('.link--danger').attributes('disabled')).toBeUndefined();
});

test('what would be refused between two businesses is not offered', async () => {
  await show();
  // The second card has a suggestion in place of the hand-off, and is mounted twice: once within a
  // business, once with `isApart`.
  card = { ...card, handoffs: [], suggestions: [{ tableId: 't', tableName: 'Tents' } as never] };
  expect((await showCard()).text()).toContain('Make "Tents" available');
  expect((await showCard({ isApart: true })).text()).toContain('different businesses');
});
