// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { expect, test, vi } from 'vitest';
import { useMiniAppStore } from './miniApp.ts';
import { useSettingsStore } from './settings/index.ts';

test('an app opens before a page that was just loaded knows its settings', async () => {
  vi.stubGlobal('matchMedia', () => new EventTarget());
  setActivePinia(createPinia());
  const isLate = Promise.withResolvers<void>();
  vi.stubGlobal('fetch', async (path: string) => {
    if (path !== '/api/config') return Response.json({ app: { id: 'desk' } });
    await isLate.promise;
    return Response.json({ features: { lightApp: true } });
  });
  void useSettingsStore().fetchFeatures();
  const opening = useMiniAppStore().open('desk');
  isLate.resolve();
  expect(await opening).toBe(true);
});
