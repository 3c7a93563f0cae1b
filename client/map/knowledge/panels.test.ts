// @vitest-environment jsdom
import { mount } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { beforeAll, expect, test } from 'vitest';
import type { RunKnowledge } from '../../../server/shared/records/nodeRuns.ts';
import type { SavedPolicy } from '../../shared/api/map.ts';
import { clientI18n, loadLaterTexts, setClientLocale } from '../../shared/i18n.ts';
import NodeKnowledgePanel from './NodeKnowledgePanel.vue';
import RunKnowledgePanel from './RunKnowledgePanel.vue';

// The expectations quote English texts, so these are loaded and chosen before a panel is mounted.
beforeAll(async () => {
  await loadLaterTexts();
  setClientLocale('en-US');
  setActivePinia(createPinia());
});

const global = { plugins: [clientI18n] };
/**
 * Gives r0, r1 and r2, which stand for the documents d0, d1 and d2, so a policy for r1 shows up as
 * “Prices”.
 */
const refs = ['Rules', 'Prices', 'Map'].map(
  (alias, at) => ({ id: `r${at}`, kind: 'kb', ref_id: `d${at}`, alias, name: alias }) as never,
);
const policy = (dataRefId: string, query: string | null = null): SavedPolicy => ({
  dataRefId,
  mode: 'required',
  query,
});

/**
 * Mounts the panel without a node id; tests that need one set it afterwards through setProps.
 */
function showPolicies(...policies: SavedPolicy[]) {
  const panel = mount(NodeKnowledgePanel, { props: { refs, policies }, global });
  const saveButton = () => panel.get('header button');
  return {
    panel,
    // The position is that of the text field in the panel, so it follows the order of the policies
    // shown.
    write: (at: number, text: string) => panel.findAll('textarea')[at]!.setValue(text),
    canSave: () => saveButton().attributes('disabled') === undefined,
    // Gives the list emitted last. Vue Test Utils ignores a click on a disabled button, so
    // undefined comes back when nothing was ever saved.
    save: async () => {
      await saveButton().trigger('click');
      return panel.emitted<[SavedPolicy[]]>('save')?.at(-1)?.[0];
    },
  };
}

test('what an agent attaches arrives beside what the user is writing, and a saved list is clean', async () => {
  const { panel, write, canSave, save } = showPolicies(policy('r0'));
  await write(0, ' margins ');
  // The stored list changes under an unsaved edit: r1 is new, and r0 still has no query there.
  await panel.setProps({ policies: [policy('r0'), policy('r1', 'shipping')] });
  // Both changes have to be in the saved list, and the blanks around “margins” have to be gone.
  expect(await save()).toEqual([policy('r0', 'margins'), policy('r1', 'shipping')]);
  // These props are what the parent would pass after saving; they equal the draft, so nothing is
  // left to save.
  await panel.setProps({ policies: [policy('r0', 'margins'), policy('r1', 'shipping')] });
  expect(canSave()).toBe(false);
});

test('edits of one node never reach another', async () => {
  const { panel, write } = showPolicies(policy('r0'));
  await write(0, 'margins');
  // The same panel goes on to another node: an empty list while it loads, then the policies of
  // that node. The edit of r0 must not be merged into them.
  await panel.setProps({ policies: [], loading: true });
  await panel.setProps({ policies: [policy('r1')], loading: false });
  expect(panel.findAll('li').map(entry => entry.get('.cut').text())).toEqual(['Prices']);
  expect(panel.text()).not.toContain('Unsaved changes');
});

// The edit has to outlive its panel, so the first one is unmounted and a second one opened for the
// same node.
test('what was left without saving is there again, on what an agent has made of the rest', async () => {
  const first = showPolicies(policy('r0'), policy('r1'));
  // Edits are kept by node id, so both panels need the same one.
  await first.panel.setProps({ nodeId: 'n' });
  await first.write(0, 'margins');
  first.panel.unmount();

  const { panel, save } = showPolicies();
  // The list is still empty while loading; the kept edit may only be merged once the real policies
  // arrive.
  await panel.setProps({ nodeId: 'n', loading: true });
  await panel.setProps({ loading: false, policies: [policy('r0'), policy('r1', 'shipping')] });
  // The query of r0 comes from the user and that of r1 from the newly stored list, as only r0 was
  // edited.
  expect(await save()).toEqual([policy('r0', 'margins'), policy('r1', 'shipping')]);
  panel.unmount();
});

test('words that are taken back, and blanks, are no change', async () => {
  const { write, canSave, save } = showPolicies(policy('r0'));
  await write(0, 'a');
  // An emptied field is '' while the saved query is null, and the two have to count as the same.
  await write(0, '');
  expect(canSave()).toBe(false);
  await write(0, '  ');
  // Two blanks do enable the button, or nothing would be emitted here, but the query goes out as
  // null.
  expect(await save()).toEqual([policy('r0')]);
});

test('a reference can be added once, and again after its policy was removed', async () => {
  const { panel, save } = showPolicies(policy('r0'), policy('r1'));
  const offered = () => panel.findAll('option').map(option => option.text());
  // The first option is the prompt. Only r2 is offered, since r0 and r1 already have policies.
  expect(offered()).toEqual(['Choose an existing business ref', 'Map · Knowledge doc']);
  // The first match is the button of r0, which thereby becomes available again.
  await panel.get('[title="Remove knowledge policy"]').trigger('click');
  await panel.get('select').setValue('r0');
  await panel.get('.row > .btn').trigger('click');
  // What is added again goes to the end, so r1 now comes first.
  expect(await save()).toEqual([policy('r1'), policy('r0')]);
});

test('what could not be loaded is never written over', async () => {
  const { panel } = showPolicies();
  await panel.setProps({ error: 'No connection' });
  expect(panel.text()).toContain('existing configuration was not changed: No connection');
  // With the stored policies unknown, any edit could replace them, so trying again is the only
  // control left enabled.
  expect(panel.findAll('select:enabled, button:enabled').map(control => control.text())).toEqual(['Retry']);
});

/**
 * The error names the reference by its ids, while the panel is expected to say “Prices”, the name
 * that r1 has in refs.
 */
const missing = {
  required: [{ dataRefId: 'r1', refId: 'd1', sources: [], omittedCount: 0 }],
  error: 'Required knowledge d1 (r1) returned no usable sources',
};
/**
 * Holds no status, so a case that gives none shows what the panel says without any.
 */
const EMPTY = { required: [], onDemand: [], knowledgeCalls: [], onDemandSupported: true, error: null };
const showRun = (knowledge: object) =>
  mount(RunKnowledgePanel, {
    props: { knowledge: { ...EMPTY, ...knowledge } as unknown as RunKnowledge, refs },
    global,
  });

// The last case has a status without a translation, which has to appear as the bare word.
test.each([
  ['a node without policies', { status: 'disabled' }, 'This run has no knowledge policies.'],
  ['nothing at all', {}, 'No knowledge execution data.'],
  ['agents that can look nothing up', { onDemandSupported: false }, 'does not support on-demand'],
  ['a reference that held nothing', missing, 'Nothing was found in “Prices”'],
  ['a word that is new', { status: 'paused', error: 'x' }, 'paused'],
])('a run says what it knew of %s', (_what, knowledge, text) => {
  expect(showRun(knowledge).text()).toContain(text);
});

test('what was looked up stands in its order in time, and leads to where it comes from', async () => {
  const source = { kind: 'kb', refId: 'd0', snippet: 'Ten percent' };
  // The id is also used as the query, so that each call can be recognized in the text of the
  // panel.
  const call = (id: string, createdAt: string, sources: object[] = []) => ({
    ...{ id, createdAt, sources, dataRefId: 'r0', caller: 'execution', status: 'ok', query: id, error: null },
  });
  const shown = showRun({
    status: 'ready',
    knowledgeCalls: [
      call('late', '2026-03-02 10:00:00', [{ ...source, entryId: 'e1', sourcePath: 'rules.md' }]),
      call('early', '2026-03-01 10:00:00', [{ ...source, entryId: null, sourcePath: 'old.md' }]),
      call('unreadable', '?'),
    ],
  });
  const queries = shown.findAll('section > ul > li').map(entry => /focus ([a-z]+)/.exec(entry.text())?.[1]);
  // The calls are passed in as late, early, unreadable. A time of “?” can't be parsed and counts
  // as the oldest, so that call moves to the front.
  expect(queries).toEqual(['unreadable', 'early', 'late']);
  // Only the source with an entry id can be opened, which the “›” shows; old.md has none, so the
  // enabled link clicked next is that of rules.md.
  expect(shown.findAll('.link').map(link => link.text())).toEqual(['old.md', 'rules.md ›']);
  await shown.get('.link:enabled').trigger('click');
  expect(shown.emitted('open-source')).toEqual([[{ kind: 'kb', refId: 'd0', entryId: 'e1' }]]);
});
