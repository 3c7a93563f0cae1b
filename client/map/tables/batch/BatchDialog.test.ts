// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils';
import { expect, test, vi } from 'vitest';
import type { BusinessTable } from '../../../../server/shared/records/tables.ts';
import { api } from '../../../shared/api/index.ts';
import { clientI18n } from '../../../shared/i18n.ts';
import BatchDialog from './BatchDialog.vue';

test('what the user has chosen last is run, also when the answer about an earlier choice comes late', async () => {
  // jsdom draws nothing.
  Element.prototype.checkVisibility = () => true;
  // The answer is held back by hand, so that it can come after the user has gone on to another
  // choice.
  const answer = Promise.withResolvers<{ app: object }>();
  vi.spyOn(api, 'getApp').mockReturnValue(answer.promise as never);
  const mounts = [
    { id: 'm1', item_type: 'app', item_id: 'a', name: 'Prices', config_json: '' },
    { id: 'm2', item_type: 'workflow', item_id: 'w', name: 'Letters', config_json: '' },
  ] as const;
  const table = { id: 't', fields: [] } as unknown as BusinessTable;
  const dialog = mount(BatchDialog, {
    props: { table, rowIds: ['r'], mounts: [...mounts], workerMounts: [] },
    global: { plugins: [clientI18n], stubs: { teleport: true } },
  });
  // Clicks each entry in turn without answering in between, so the last click decides while the
  // request for the app is still open.
  for (const choice of dialog.findAll('.list .item')) await choice.trigger('click');
  answer.resolve({ app: { inputs: [] } });
  // Lets whatever waits for the late answer run before the title is read; without it the check
  // could pass before that answer had any chance to replace the choice.
  await flushPromises();
  expect(dialog.get('h2').text()).toBe('Letters');
});
