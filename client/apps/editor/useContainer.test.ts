// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { expect, test, vi } from 'vitest';
import { effectScope } from 'vue';
import { PATIENCE } from '../../../testing/patience.ts';
import { useContainer } from './useContainer.ts';

test('an answer that comes late does not bring an older app back', async () => {
  setActivePinia(createPinia());
  const stored = { title: 'Desk', authoringRevision: 'first' };
  const isLate = Promise.withResolvers<void>();
  // One entry for each fetch to wait for; once the list is empty, shift gives undefined and the
  // answer comes without delay.
  let delays = [Promise.resolve()];
  vi.stubGlobal('fetch', async () => {
    // Copied before the wait, so a delayed answer still carries what was stored when it was asked
    // for.
    const answer = { ...stored, inputs: [], components: {}, granted: {}, runtimeFiles: {}, workflows: [] };
    await delays.shift();
    return Response.json(answer);
  });
  const container = effectScope().run(() =>
    useContainer('desk', { jobTitle: String, refuses: () => false, onClose: () => {} }),
  )!;
  await vi.waitFor(() => expect(container.draft?.title).toBe('Desk'), PATIENCE);

  // Holds back only the next fetch, which belongs to the first look and carries "Newer".
  delays = [isLate.promise];
  Object.assign(stored, { title: 'Newer', authoringRevision: 'second' });
  const early = container.look();
  Object.assign(stored, { title: 'Newest', authoringRevision: 'third' });
  const late = container.look();
  // Gives whatever isn't held back a turn to finish before the delayed answer is let go.
  await new Promise(resolve => setTimeout(resolve));
  isLate.resolve();
  await Promise.all([early, late]);
  expect(container.draft?.title).toBe('Newest');
});
