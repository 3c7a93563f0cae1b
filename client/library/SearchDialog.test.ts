// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { expect, test, vi } from 'vitest';
import { api } from '../shared/api/index.ts';
import { clientI18n, loadLaterTexts } from '../shared/i18n.ts';
import SearchDialog from './SearchDialog.vue';

// The search method is replaced by promises that stay open until the test settles them by query,
// so it decides the order in which the answers arrive.
test('who searches for something else before there is an answer gets what they have asked for last', async () => {
  await loadLaterTexts();
  setActivePinia(createPinia());
  // jsdom draws nothing.
  Element.prototype.checkVisibility = () => true;
  const answers = new Map<string, (answer: object) => void>();
  vi.spyOn(api, 'searchLibrary').mockImplementation(
    (_id, query) => new Promise(resolve => answers.set(query, resolve as never)),
  );
  const dialog = mount(SearchDialog, {
    props: { libraryId: 'camp' },
    global: { plugins: [clientI18n], stubs: { teleport: true } },
  });
  for (const query of ['tent', 'stove']) {
    await dialog.get('input').setValue(query);
    await dialog.get('form').trigger('submit');
  }
  // The answers come in the reverse order of the questions: "stove", asked last, is answered
  // first. The late answer for "tent" then has to be ignored, or its hit would replace the one
  // expected below.
  for (const id of ['stove', 'tent']) {
    answers.get(id)!({ entries: [{ id, matchText: id, score: 1 }] });
    await flushPromises();
  }
  expect(dialog.findAll('.hit').map(hit => hit.get('.strong').text())).toEqual(['stove']);
});
