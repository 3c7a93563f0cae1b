// @vitest-environment jsdom
import { mount } from '@vue/test-utils';
import { expect, test } from 'vitest';
import { clientI18n } from '../shared/i18n.ts';
import { useEditor } from './useEditor.ts';

// Two saves and the opening of another item overlap while the first create is still waiting.
test('whoever opens another one while a new one is saved isn’t asked, and makes it once', async () => {
  const isStored = Promise.withResolvers<void>();
  const made: string[] = [];
  const ben = { id: 'ben', name: 'Ben' };
  const listed = [ben];
  let editor!: ReturnType<typeof useEditor<typeof ben, { name: string }>>;
  // The editor is made in the setup of a mounted component, because useI18n needs one with the
  // plugin installed.
  mount(
    {
      setup() {
        editor = useEditor<typeof ben, { name: string }>({
          items: () => listed,
          toForm: item => ({ name: item?.name ?? '' }),
          check: () => undefined,
          create: async ({ name }) => {
            made.push(name);
            await isStored.promise;
          },
          update: async () => {},
          remove: async () => {},
          texts: { saved: 'agentSaved', confirmDelete: 'confirmDeleteAgent', deleted: 'agentDeleted' },
        });
        return () => '';
      },
    },
    { global: { plugins: [clientI18n] } },
  );
  await editor.open();
  editor.form.name = 'Ada';
  // Nothing is awaited here, so the second save and the opening both start before isStored
  // resolves.
  const saves = [editor.save(), editor.save()];
  const opening = editor.open(ben);
  isStored.resolve();
  await Promise.all([...saves, opening]);
  expect(made).toEqual(['Ada']);
  // The finished save must not close Ben's form or leave Ada's in place. The editor is reactive,
  // so its refs are compared as plain values.
  expect(editor).toMatchObject({ isOpen: true, id: 'ben', form: { name: 'Ben' } });
});
