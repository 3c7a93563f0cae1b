// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { expect, test } from 'vitest';
import { useNavigation } from './navigation.ts';

// Covers both answers of a guard: a refusal changes nothing, a consent opens the tab.
test('a screen with unsaved edits holds the user back until they have decided', async () => {
  setActivePinia(createPinia());
  const navigation = useNavigation();
  await navigation.openTab('library');
  let decide = (_mayLeave: boolean) => {};
  navigation.activeTabGuard = () =>
    new Promise(resolve => {
      decide = resolve;
    });

  // Not awaited, as it stays pending until `decide` is called. The guard has already run by then,
  // so `decide` is the resolver of this very question.
  const first = navigation.openSettings('llm');
  expect(navigation.currentAppTab).toBe('library');
  decide(false);
  await first;
  expect(navigation).toMatchObject({ currentAppTab: 'library', settingsInitialTab: null });

  const second = navigation.openSettings('llm');
  decide(true);
  await second;
  expect(navigation).toMatchObject({ currentAppTab: 'settings', settingsInitialTab: 'llm' });
});
