// @vitest-environment jsdom
import { mount } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { expect, test } from 'vitest';
import type { ChatAgent } from '../../../server/shared/records/chat.ts';
import { clientI18n } from '../../shared/i18n.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import BindingRow from './BindingRow.vue';
import type { TeamCapability } from './capabilities.ts';

test('who chooses another agent while the one before is saved keeps that choice', async () => {
  // The store is used outside a component below, which needs an active Pinia. The mount is given
  // none of its own, so it falls back to this one as well.
  setActivePinia(createPinia());
  const agents = ['ada', 'ben'].map(id => ({ id, name: id }) as ChatAgent);
  Object.assign(useBoardStore(), { agents, isRead: true });
  const capability = (itemId?: string) =>
    ({ key: 'check', kind: 'agent', name: 'Check', binding: itemId ? { itemId } : null }) as TeamCapability;
  const row = mount(BindingRow, {
    props: { twinId: 'twin', capability: capability() },
    global: { plugins: [clientI18n] },
  });
  const list = row.get('select');
  await list.setValue('ben');
  // A binding to `ada` arrives after the user has already picked `ben`, and must not take the list
  // back.
  await row.setProps({ capability: capability('ada') });
  expect(list.element.value).toBe('ben');
  await row.setProps({ capability: capability('ben') });
  // Once `ben` has arrived as the binding, the pick no longer holds: a binding that is then
  // removed empties the list.
  await row.setProps({ capability: capability() });
  expect(list.element.value).toBe('');
});
