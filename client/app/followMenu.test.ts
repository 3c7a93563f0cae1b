// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { expect, test } from 'vitest';
import type { MenuAction } from '../../server/shared/records/config.ts';
import { desktopBridge } from '../shared/platform/desktopBridge.ts';
import { useDocsStore } from '../shared/stores/docs.ts';
import { useNavigation } from '../shared/stores/navigation.ts';
import { followMenu } from './followMenu.ts';

test('a menu of the shell leads away from unsaved edits only when the user lets it', async () => {
  setActivePinia(createPinia());
  const [navigation, docs] = [useNavigation(), useDocsStore()];
  let choose: (action: MenuAction) => unknown = () => {};
  // Has to be in place before followMenu runs, which looks for it once: without it choose would
  // stay empty and no action would arrive.
  desktopBridge.onMenuAction = act => {
    choose = act;
    return () => {};
  };
  followMenu();
  // Both rounds share the stores, so the refusal comes first: after the round that may leave,
  // 'docs' and 'guide' would be there already.
  for (const [mayLeave, tab, docId] of [
    [false, 'chat', null],
    [true, 'docs', 'guide'],
  ] as const) {
    navigation.activeTabGuard = () => mayLeave;
    await choose({ type: 'navigate', tab: 'docs', docId: 'guide' });
    expect([navigation.currentAppTab, docs.pendingDocId]).toEqual([tab, docId]);
  }
});
